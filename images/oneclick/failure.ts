import type { OneclickCode } from '../../contract/images/oneclick-set.ts';
import { Refusal } from '../../platform/refusal.ts';

/** A refusal that tells the page in which way to show it. */
export function fail(message: string, code: OneclickCode = 'ONECLICK_INPUT_INVALID'): Refusal {
  return new Refusal(message, { code });
}

/** The seller has stopped the set, or the program ends. Nothing is wrong, so the seller reads no error. */
export const PAUSED = 'ONECLICK_PAUSED';
export const IN_DOUBT = '结果未知：可能已经扣费，不会自动重发';
