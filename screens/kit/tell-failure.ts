import { message } from 'antd';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import { userErrorText } from './error-text.ts';

/** In seconds. Many files can each have their own fault, and one reads some ten characters a second. */
const SHORTEST = 6;
const PER_CHARACTER = 0.1;

/** Close the last toast with a reason. */
const told = new Map<string, () => void>();

/** Tells the seller in passing why something was not done. The same reason is never on screen twice. */
export function tellFailure(failure: unknown): void {
  const reason = userErrorText(failure);
  told.get(reason)?.();
  const duration = Math.max(SHORTEST, reason.length * PER_CHARACTER);
  const tell = leavesDoubt(reason) ? message.warning : message.error;
  told.set(reason, tell(reason, duration));
}
