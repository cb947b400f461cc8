/*
 * Answers the `agent.records` command, which keeps the products that the assistant refers to. A
 * stored epoch, a random ID, goes out with the replies to `list` and `reference`. A caller can
 * send it back with a reference, and one that carries a different epoch is not stored.
 */
import { randomUUID } from 'node:crypto';
import type { RecordsReply, RecordsRequest } from '../contract/assistant.ts';
import { requiredText, text } from '../contract/payload.ts';
import { NOT_OPEN_YET } from '../contract/phrases.ts';
import type { Kind } from './database.ts';
import { stopPlan } from './model-answers.ts';
import { refuse } from './refusal.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const assistantRecordsCommands = {
  'agent.records': answerRecords,
} satisfies Answers;

const PRODUCTS: Kind<{ id: string; name: string }> = { name: 'assistant_products' };
const EPOCHS: Kind<string> = { name: 'assistant_epoch' };
const CURRENT = 'current';

function answerRecords(request: RecordsRequest, sidecar: Sidecar): RecordsReply {
  const { records } = sidecar;
  // This comes before the choice of action, so the first request creates the epoch, whatever it
  // asks for.
  const epoch = currentEpoch(sidecar);
  switch (request.action) {
    case 'list':
      return { items: [...records.readAll(PRODUCTS)], epoch, sync_required: true };
    case 'reference': {
      const id = requiredText(request, 'id');
      // A request without an epoch counts as current. An outdated one gets no error, just the
      // current epoch in the reply.
      const isCleared = request.epoch !== undefined && request.epoch !== epoch;
      // What the seller has cleared doesn't come back.
      if (!isCleared) records.write(PRODUCTS, id, { id, name: text(request, 'name') });
      return { epoch };
    }
    case 'stop':
      return { stopped: stopPlan(requiredText(request, 'id')) };
    default:
      throw refuse(`助手记录${NOT_OPEN_YET}`, 'not_open_yet');
  }
}

/**
 * Reads the one stored epoch. If there is none yet, it stores a new one first, so later calls
 * return the same.
 */
function currentEpoch({ records }: Sidecar): string {
  const known = records.read(EPOCHS, CURRENT);
  if (known) return known;
  const epoch = randomUUID();
  records.write(EPOCHS, CURRENT, epoch);
  return epoch;
}
