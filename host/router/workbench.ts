import type { Payload } from '../../contract/commands/index.ts';
import { traceOf } from '../../platform/failure.ts';
import type { Collaborators, Workbench } from '../collaborators.ts';

/** Waits until the workbench has started. */
export async function startedWorkbench(
  { workbench }: Pick<Collaborators, 'workbench'>,
  missing = '工作台尚未就绪，请重新启动助手',
): Promise<Workbench> {
  const started = await workbench();
  if (!started) throw new Error(missing);
  return started;
}

/** Hands a command to the workbench, and keeps in the log whatever fails there. */
export async function dispatchToWorkbench(
  host: Pick<Collaborators, 'workbench' | 'startupLog'>,
  type: string,
  payload: Payload,
): Promise<unknown> {
  try {
    const workbench = await startedWorkbench(host);
    return await workbench.dispatch(type, payload);
  } catch (error) {
    host.startupLog(`workbench command failed: ${type} ${traceOf(error)}`);
    throw error;
  }
}
