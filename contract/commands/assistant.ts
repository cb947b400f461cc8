import type {
  CommanderTask,
  CommanderTaskChange,
  CommanderTaskControl,
  DesktopResult,
  ShownCommanderTask,
} from '../commander.ts';
import { both, host, type Nothing, page } from './declare.ts';

interface UiAnswer {
  token: string;
  result?: unknown;
  error?: string;
}

/** The assistant, its work, and the tasks of the task commander. */
export const assistantCommands = {
  'agent.status': page('sidecar'),
  'agent.sessions.list': page('sidecar'),
  'agent.sessions.create': page('sidecar'),
  'agent.sessions.select': page('sidecar'),
  'agent.history': page('sidecar'),
  'agent.chat': page('sidecar'),
  'agent.records': page('sidecar'),
  'agent.work.list': page('sidecar'),
  'agent.work.execute': page('sidecar'),
  'agent.work.cancel': page('sidecar'),
  'agent.resume': page('sidecar'),
  'commander.list': page<Nothing, CommanderTask[]>('sidecar'),
  'commander.get': both<{ id: string }, CommanderTask>('sidecar'),
  'commander.confirm': page<ShownCommanderTask, unknown>('sidecar'),
  'commander.execute': page<ShownCommanderTask, unknown>('sidecar'),
  'commander.control': page<CommanderTaskControl, unknown>('sidecar'),
  'commander.revise': page<CommanderTaskChange, unknown>('sidecar'),
  'commander.catalog': page('sidecar'),
  'commander.speech.get': page('sidecar'),
  'commander.transcribe': page('sidecar'),
  'commander.ui_result': page<UiAnswer, { received: true }>('host'),
  'commander.desktop_result': host<DesktopResult, unknown>('sidecar'),
  'commander.install_reconcile': host<{ version: string }, unknown>('sidecar'),
};
