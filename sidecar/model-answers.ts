import { setTimeout as pause } from 'node:timers/promises';
import { MODEL_BUSY } from '../contract/recognized-messages.ts';
import { refuse } from './refusal.ts';
import type { Sidecar } from './sidecar.ts';

/** What answers say about the model that made them. */
export const MODEL_NAME = 'local';

/** The proposal that the model works on. When it is the plan of a draft, it has the draft's id. */
let proposing: { planOf?: string; stop: AbortController } | null = null;

/** Gives an answer after the time that a model takes. */
export async function modelAnswer<T>(answer: T, { script }: Sidecar, signal?: AbortSignal): Promise<T> {
  const { model_ms } = script();
  if (model_ms > 0) await pause(model_ms, undefined, { signal });
  return answer;
}

/** The same for texts that the seller can choose from. A request for others is refused until they are there. */
export async function modelProposal<T>(proposal: T, sidecar: Sidecar, planOf?: string): Promise<T> {
  if (proposing) throw refuse(MODEL_BUSY, 'busy');
  if (sidecar.script().model_ms === 0) return proposal;
  const stop = new AbortController();
  proposing = { planOf, stop };
  try {
    return await modelAnswer(proposal, sidecar, stop.signal);
  } catch (error) {
    throw stop.signal.aborted ? refuse('已停止', 'stopped') : error;
  } finally {
    proposing = null;
  }
}

/** Ends the work on a draft's plan. False when there is none. */
export function stopPlan(draftId: string): boolean {
  if (proposing?.planOf !== draftId) return false;
  proposing.stop.abort();
  return true;
}
