import { setTimeout as pause } from 'node:timers/promises';
import { MODEL_BUSY } from '../contract/phrases.ts';
import { refuse } from './refusal.ts';
import type { Sidecar } from './sidecar.ts';

/** What answers say about the model that made them. */
export const MODEL_NAME = 'local';

let proposing = false;

/** Gives an answer after the time that a model takes. */
export async function modelAnswer<T>(answer: T, { script }: Sidecar): Promise<T> {
  const { model_ms } = script();
  if (model_ms > 0) await pause(model_ms);
  return answer;
}

/** The same for texts that the seller can choose from. A request for others is refused until they are there. */
export async function modelProposal<T>(proposal: T, sidecar: Sidecar): Promise<T> {
  if (proposing) throw refuse(MODEL_BUSY, 'busy');
  proposing = sidecar.script().model_ms > 0;
  await modelAnswer(proposal, sidecar);
  proposing = false;
  return proposal;
}
