import { setTimeout as pause } from 'node:timers/promises';
import { MODEL_BUSY } from '../contract/phrases.ts';
import { refuse } from './refusal.ts';
import type { Sidecar } from './sidecar.ts';

/** What answers say about the model that made them. */
export const MODEL_NAME = 'local';

let working = false;

/** Gives an answer after the time that a model takes. As with a real one, another request is refused until then. */
export async function modelAnswer<T>(answer: T, { script }: Sidecar): Promise<T> {
  if (working) throw refuse(MODEL_BUSY, 'busy');
  const { model_ms } = script();
  if (model_ms === 0) return answer;
  working = true;
  await pause(model_ms);
  working = false;
  return answer;
}
