import { useCallback, useEffect, useRef, useState } from 'react';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { cachedCommandResult, cachedInvoke } from '../kit/cache.ts';
import { invokeInBackground } from '../kit/command.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { onlyNewest } from '../kit/only-newest.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import { SERVICE_READ_LIMIT } from '../kit/time-limit.ts';
import { failureText } from '../kit/ui-report.ts';
import { onWindowEvent } from '../kit/window-events.ts';

/** The seller's stores as they were read last, and what the sidecar says about their logins. */
export function useStoreList() {
  /** Null before the first answer. */
  const [stores, setStores] = useState(() => cachedCommandResult('stores.list') ?? null);
  const [loginHint, setLoginHint] = useState('');
  const [setupRequired, setSetupRequired] = useState(false);
  const [reading, setReading] = useState(false);
  /** Why the last read has failed. Empty when it hasn't. */
  const [failure, setFailure] = useState('');
  const [reads] = useState(onlyNewest);
  const lastRead = useRef(Promise.resolve());
  const lastSync = useRef(Promise.resolve());

  const readStores = useCallback(async (ask: () => Promise<StoreRecord[]>) => {
    const isNewest = reads.begin();
    setReading(true);
    invokeInBackground('stores.login_hint').then(
      ({ hint }) => setLoginHint(hint ?? ''),
      () => {},
    );
    try {
      const answer = await ask();
      if (!isNewest()) return;
      setStores(answer);
      setSetupRequired(false);
      setFailure('');
    } catch (failure) {
      if (!isNewest()) return;
      const reason = failureText(failure);
      const setupMissing = reason.includes(SETUP_REQUIRED_PHRASE);
      setSetupRequired(setupMissing);
      setFailure(reason);
      if (!setupMissing) tellFailure(failure);
    } finally {
      if (isNewest()) setReading(false);
    }
  }, []);

  // What failed with the last connection says nothing about the new one.
  useEffect(
    () =>
      onWindowEvent('feishu-settings-changed', () => {
        setSetupRequired(false);
        setFailure('');
      }),
    [],
  );

  const loadStores = useCallback(async () => {
    // Otherwise, this read would take the place of the one that finds new stores.
    await lastSync.current;
    lastRead.current = readStores(() => cachedInvoke('stores.list'));
    await lastRead.current;
  }, [readStores]);

  /** Brings what others change meanwhile, such as the assistant. When it fails, the list stays as it is. */
  const followStores = useCallback(async () => {
    const known = lastRead.current;
    await known;
    const answer = await cachedInvoke('stores.list');
    // Another read or the seller's own change is newer.
    if (lastRead.current === known) setStores(stores => stores && keepEqual(stores, answer));
  }, []);

  /** Reads the store table itself. Only this finds stores that were just added there. */
  const syncStores = useCallback(() => {
    lastSync.current = readStores(() => invokeInBackground('stores.sync', {}, SERVICE_READ_LIMIT));
    lastRead.current = lastSync.current;
    return lastSync.current;
  }, [readStores]);

  const changeStore = useCallback((recordId: string, change: Partial<StoreRecord>) => {
    const apply = () =>
      setStores(
        stores =>
          stores?.map(store => (store.record_id === recordId ? { ...store, ...change } : store)) ?? null,
      );
    apply();
    // A read that is still open may not know the change yet.
    lastRead.current = lastRead.current.then(apply);
  }, []);

  return {
    stores,
    loginHint,
    setupRequired,
    reading,
    failure,
    loadStores,
    followStores,
    syncStores,
    changeStore,
  };
}
