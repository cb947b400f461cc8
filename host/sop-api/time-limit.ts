import type { CommandType, Payload } from '../../contract/commands/index.ts';
import { Refusal } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { Router } from '../router/index.ts';

/** The answer didn't come in time. The request may have been carried out, or it still may be. */
export class Unanswered extends Refusal {
  constructor() {
    super('结果未知：软件没有回应，这一步可能已经完成。请先核对，再继续', { status: 504 });
  }
}

const MINUTE_MS = 60_000;
/** The import of many images or a commit over a slow connection can take minutes. */
export const STEP_LIMIT_MS = 15 * MINUTE_MS;
const READ_LIMIT_MS = 2 * MINUTE_MS;
const READS: readonly CommandType[] = ['builder.get', 'runs.get', 'stores.list', 'tasks.status'];

/**
 * Gives each request a time limit, so that a missing answer doesn't block a job for ever. The caller names the commands
 * that it can send again without harm: their limit is as short as that of reads, or what the caller says.
 */
export function withTimeLimit(
  invoke: Router['invoke'],
  repeatable: readonly CommandType[] = [],
  repeatableLimitMs = READ_LIMIT_MS,
): Router['invoke'] {
  const limited = async (type: CommandType, payload: Payload = {}): Promise<unknown> => {
    const answer: Promise<unknown> = invoke(type, payload as never);
    if (hasNoLimit(type, payload)) return answer;
    const limitMs = repeatable.includes(type)
      ? repeatableLimitMs
      : READS.includes(type)
        ? READ_LIMIT_MS
        : STEP_LIMIT_MS;
    const outcome = answer.then(result => ({ result }));
    const answered = await waitAtMost(limitMs, outcome);
    if (!answered) throw new Unanswered();
    return answered.result;
  };
  return limited as Router['invoke'];
}

/**
 * These have no time limit. A run ends with its last store, and for the last two the seller chooses a file first. What a
 * model recognises is paid for, so it counts whenever it comes. No job waits for it.
 */
function hasNoLimit(type: CommandType, { action, operation }: Payload): boolean {
  if (type === 'tasks.run' || type === 'builder.product_intake_recognize') return true;
  return action === 'v2_image_manual_replace' || operation === 'sku_claims_import';
}
