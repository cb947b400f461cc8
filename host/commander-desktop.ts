import { type DesktopAction, type DesktopActionMessage, isDesktopAction } from '../contract/commander.ts';
import type { CommandType } from '../contract/commands/index.ts';
import type { SidecarEvent } from '../contract/events.ts';
import { messageOf } from '../platform/failure.ts';
import { refuse } from '../platform/refusal.ts';
import type { Router } from './router/index.ts';

export interface DesktopOptions {
  invoke: Router['invoke'];
  /** Posts a message to the page, if there is one. */
  send(message: SidecarEvent): void;
  requestUI: Router['requestUI'];
  /** The version of the running program. */
  version: string;
}

/** Steps without a command of the same name. The page carries them out, sometimes with the seller's help. */
type ScreenAction = Exclude<DesktopAction, CommandType>;
const SCREEN_ACTIONS: readonly ScreenAction[] = ['settings.credentials', 'appearance.set', 'page.open'];

const MOST_STATE_READS = 100;
const STATE_READ_INTERVAL_MS = 50;

/** Carries out the steps of commander tasks that need the desktop, and tells the sidecar how they ended. */
export function createDesktop(options: DesktopOptions): (message: DesktopActionMessage) => Promise<void> {
  const { invoke, send, requestUI, version } = options;
  /** The tokens of the steps that are being carried out. */
  const open = new Set<string>();

  return async message => {
    const { token, action } = message;
    if (!token || open.has(token) || !isDesktopAction(action)) return;
    open.add(token);
    try {
      if (action === 'updates.install') await installUpdate(message);
      else await report(token, await carryOut(action, message));
    } catch (failure) {
      const error = messageOf(failure);
      await invoke('commander.desktop_result', { token, error }).catch(() => {});
      send({ type: 'commander.notice', stage: '任务指令器', message: error });
    } finally {
      open.delete(token);
    }
  };

  function carryOut(action: DesktopAction, message: DesktopActionMessage): Promise<unknown> {
    const args = message.args ?? {};
    if (isScreenAction(action)) return requestUI({ ...message, args, type: 'commander.ui_request' });
    return invoke(action, args as never);
  }

  /** The sidecar gets both versions before the installation ends the program. With them, it checks the result later. */
  async function installUpdate({ token, task_id }: DesktopActionMessage): Promise<void> {
    const update = await invoke('updates.status');
    if (!('phase' in update)) throw refuse(update.message);
    if (update.phase !== 'downloaded' || !update.version) throw refuse('更新尚未下载完成');
    await report(token, {
      install_requested: true,
      version: update.version,
      previous_version: version,
    });
    await untilUpdating(task_id);
    await invoke('updates.install');
  }

  async function untilUpdating(id: string): Promise<void> {
    for (let reads = 1; ; reads += 1) {
      const { state } = await invoke('commander.get', { id });
      if (state === 'updating') return;
      if (reads === MOST_STATE_READS) throw refuse('任务没有进入更新状态，更新未安装，请重试');
      await new Promise(resolve => setTimeout(resolve, STATE_READ_INTERVAL_MS));
    }
  }

  async function report(token: string, result: unknown): Promise<void> {
    await invoke('commander.desktop_result', { token, result });
  }
}

function isScreenAction(action: DesktopAction): action is ScreenAction {
  return (SCREEN_ACTIONS as readonly DesktopAction[]).includes(action);
}
