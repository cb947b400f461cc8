import { message } from 'antd';
import { leavesDoubt } from '../../contract/phrases.ts';
import { userErrorText } from './error-text.ts';

/** Close the last toast with a reason. */
const told = new Map<string, () => void>();

/** Tells the seller in passing why something was not done. The same reason is never on screen twice. */
export function tellFailure(failure: unknown): void {
  const reason = userErrorText(failure);
  told.get(reason)?.();
  told.set(reason, leavesDoubt(reason) ? message.warning(reason) : message.error(reason));
}
