import { invokeInBackground } from '../../kit/command.ts';
import type { FactStore } from './state.ts';

/** How long a model may take to stop. */
const STOP_MS = 10_000;
const MODEL_WORK = /_(?:generate|copy_skill|titles|ai_fill|recommend)$/;

/** Whether a model does the work of a command. Other work can't be stopped. */
export function isModelWork(command: string): boolean {
  return MODEL_WORK.test(command);
}

/** Asks the model to stop the work that runs. When it goes on all the same, the seller need not wait for it. */
export async function stopWork({ facts, change }: Pick<FactStore, 'facts' | 'change'>): Promise<void> {
  const { work, stored } = facts();
  if (!work || !stored?.builder_id) return;
  change({ work: { ...work, stop: 'asked' } });
  const records = invokeInBackground('agent.records', { action: 'stop', id: stored.builder_id });
  const { stopped } = await records.catch(() => ({ stopped: false }));
  // Its answer can be lost. Then the seller would wait for ever.
  if (stopped) await new Promise(resolve => setTimeout(resolve, STOP_MS));
  const { work: now } = facts();
  if (now?.since === work.since) change({ work: { ...work, stop: 'refused' } });
}
