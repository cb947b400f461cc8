import {
  ALREADY_PAID,
  MAYBE_CHARGED,
  NOT_GIVEN_OUT,
  type SingleImageOrder,
} from '../../../contract/images/single-image.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { messageOf } from '../../../platform/failure.ts';
import { type Refusal, refuse } from '../../../platform/refusal.ts';

/** The seller can't read these. */
const SYSTEM_ERROR = /^E[A-Z]+: /;

/** An image service keeps an image for a day. What couldn't be fetched until then never comes. */
export const KEPT_MS = 24 * 3_600_000;

/** Only the seller can ask for another image in place of one that may be paid, and never for one that has come. */
export function requireConsent(reason: unknown, { again }: SingleImageOrder): undefined {
  const text = messageOf(reason);
  if (!again || !(text.includes(MAYBE_CHARGED) || text.includes(NOT_GIVEN_OUT))) throw reason;
}

export function inDoubt(cause?: unknown): Refusal {
  return because(cause, `图片服务没有给出图片，${MAYBE_CHARGED}，所以不会自动重新制作`);
}

export function notThereYet(cause: unknown): Refusal {
  const reason = messageOf(cause);
  const shown = leavesDoubt(reason) || SYSTEM_ERROR.test(reason) ? '' : reason;
  return because(cause, `图片${ALREADY_PAID}，再试一次不会重复扣费。${shown}`);
}

export function notGivenOut(cause: unknown): Refusal {
  return because(cause, `图片${ALREADY_PAID}，但${NOT_GIVEN_OUT}。再取一次不会重复扣费`);
}

function because(cause: unknown, message: string): Refusal {
  return Object.assign(refuse(message), { cause });
}
