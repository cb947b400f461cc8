/*
 * Answers the `agent.records` command, choosing a branch by the request's action. The branches for
 * products compare the caller's epoch with the stored one and return the stored one, so a caller
 * that still holds products from before a clearing can't bring them back and learns the new epoch.
 * Stopping and deleting are handed on to other modules.
 */
import type { RecordsReply, RecordsRequest } from '../../contract/assistant.ts';
import { asList, isRecord, requiredText, text } from '../../contract/payload.ts';
import { stopPlan } from '../model-answers.ts';
import { unknownCommand } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { deleteRecords } from './deletions.ts';
import { currentEpoch, isSynced, noteSync, rememberedProducts, rememberProduct } from './remembered.ts';

export const recordsCommands = {
  'agent.records': answerRecords,
} satisfies Answers;

function answerRecords(request: RecordsRequest, sidecar: Sidecar): RecordsReply {
  const { records } = sidecar;
  // Reading the epoch also creates it on the first call, so even a `list` can write to the
  // records.
  const epoch = currentEpoch(records);
  switch (request.action) {
    case 'list':
      return { items: rememberedProducts(records), epoch, sync_required: !isSynced(records) };
    case 'sync': {
      // What the seller has cleared doesn't come back.
      if (request.epoch !== epoch || isSynced(records)) return { epoch };
      for (const item of asList(request.items).filter(isRecord))
        rememberProduct(records, { id: requiredText(item, 'id'), name: text(item, 'name') });
      // Noted after the loop, so an item that throws leaves the flag unset by this code. From then
      // on `list` no longer asks for a sync.
      noteSync(records);
      return { epoch };
    }
    case 'reference': {
      const product = { id: requiredText(request, 'id'), name: text(request, 'name') };
      // A reference without an epoch is stored too; one with an outdated epoch is dropped without
      // an error.
      if (request.epoch === undefined || request.epoch === epoch) rememberProduct(records, product);
      return { epoch };
    }
    case 'stop':
      return { stopped: stopPlan(requiredText(request, 'id')) };
    case 'delete':
    case 'clear':
      return deleteRecords(request, sidecar);
    default:
      throw unknownCommand('agent.records');
  }
}
