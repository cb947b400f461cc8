import { useEffect, useState, useSyncExternalStore } from 'react';
import { createLoginCheck, type LoginCheck, type LoginCheckState } from './login-check.ts';

/** The login check of a page, and its state. It is cancelled when the page closes. */
export function useStoreLoginVerify(): [LoginCheck, LoginCheckState] {
  const [check] = useState(createLoginCheck);
  const state = useSyncExternalStore(check.subscribe, check.state);
  useEffect(() => check.cancel, [check]);
  return [check, state];
}
