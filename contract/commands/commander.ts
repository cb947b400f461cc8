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

/** The tasks of the task commander: the seller confirms each of them, and the program carries it out. */
export const commanderCommands = {
  'commander.list': page.toSidecar<Nothing, CommanderTask[]>(),
  'commander.confirm': page.toSidecar<ShownCommanderTask, unknown>(),
  'commander.execute': page.toSidecar<ShownCommanderTask, unknown>(),
  'commander.control': page.toSidecar<CommanderTaskControl, unknown>(),
  'commander.revise': page.toSidecar<CommanderTaskChange, unknown>(),
  'commander.ui_result': page.toHost<UiAnswer, { received: true }>(),
  'commander.desktop_result': host.toSidecar<DesktopResult, unknown>(),
  'commander.install_reconcile': host.toSidecar<{ version: string }, unknown>(),

  // No page sends the following yet.
  'commander.get': both.toSidecar<{ id: string }, CommanderTask>(),
  'commander.catalog': page.toSidecar(),
  'commander.speech.get': page.toSidecar(),
  'commander.transcribe': page.toSidecar(),
};
