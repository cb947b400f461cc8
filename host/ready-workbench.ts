/*
 * Gives callers the open workbench, or ends their command with a refusal.
 */
import { refuse } from '../platform/refusal.ts';
import type { Host, Workbench } from './collaborators.ts';

/** Waits until the workbench is open. */
export async function readyWorkbench(
  { workbench }: Pick<Host, 'workbench'>,
  missing = '工作台尚未就绪，请重新启动助手',
): Promise<Workbench> {
  const ready = await workbench();
  // An empty answer never reaches the caller as a value.
  if (!ready) throw refuse(missing);
  return ready;
}
