/*
 * Answers commands by handing them to a part of the host, such as `updates` or `screens`;
 * `satisfies` checks the table against `HostAnswers` yet keeps its exact keys in the type.
 */
import type { Host, HostAnswers } from './collaborators.ts';
import { formatUIError } from './ui-error-log.ts';

/** The commands of the program itself. The first page needs them, so they are loaded before all others. */
export const shellCommands = {
  'app.info': (_, { appInfo }) => appInfo,
  'ui.error.log': logUIError,
  'window.theme': ({ theme }, host) => host.theme(theme),
  'window.display': (command, host) => host.display(command),
  'updates.status': (_, { updates }) => updates.invoke('updates.status'),
  'updates.check': (_, { updates }) => updates.invoke('updates.check'),
  'updates.download': (_, { updates }) => updates.invoke('updates.download'),
  'updates.install': (_, { updates }) => updates.invoke('updates.install'),
  'help.feishu_pdf': (_, { openHelp }) => openHelp(),
  'commander.ui_result': (answer, { screens }) => screens.settle(answer),
} satisfies Partial<HostAnswers>;

/**
 * Logs before it answers, so an error thrown while formatting or logging reaches the caller
 * instead of `recorded`.
 */
function logUIError(record: object, { startupLog }: Host): { recorded: true } {
  startupLog(formatUIError(record));
  return { recorded: true };
}
