import type { CommandType, Payload } from '../../contract/commands/index.ts';
import { Refusal } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { Router } from '../router/index.ts';

/** Nobody waits for the answer any more. What was asked for may have been done, or may still be done. */
export class Unanswered extends Refusal {
  constructor() {
    super('助手服务一直没有答复，这一步是否完成还未知。请先核对结果，再继续', 504);
  }
}

const MINUTE = 60_000;
/** A large folder of images, or a commit over a slow line, rightly takes minutes. */
export const STEP_LIMIT = 15 * MINUTE;
const READ_LIMIT = 2 * MINUTE;
const READS: readonly CommandType[] = ['builder.get', 'runs.get', 'stores.list', 'tasks.status'];

/** Gives every request its time, so that one that is never answered holds nothing up for ever. */
export function withTimeLimit(invoke: Router['invoke']): Router['invoke'] {
  const limited = async (type: CommandType, payload: Payload = {}): Promise<unknown> => {
    const answer: Promise<unknown> = invoke(type, payload as never);
    if (isOpenEnded(type, payload)) return answer;
    const limit = READS.includes(type) ? READ_LIMIT : STEP_LIMIT;
    const outcome = answer.then(result => ({ result }));
    const given = await waitAtMost(limit, outcome);
    if (!given) throw new Unanswered();
    return given.result;
  };
  return limited as Router['invoke'];
}

/** A run ends with its last store; the others begin with a file that the seller chooses. */
function isOpenEnded(type: CommandType, { action, operation }: Payload): boolean {
  return type === 'tasks.run' || action === 'v2_image_manual_replace' || operation === 'sku_claims_import';
}
