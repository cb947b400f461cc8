/*
 * Gathers the assistant's commands into one table and, at the start, settles what the last process
 * left open: first unanswered instructions, then jobs cut off while writing.
 */
import type { Answers, Sidecar } from '../sidecar.ts';
import { prepareJobs, workCommands } from './agreed-changes.ts';
import { chatCommands, prepareChat } from './chat.ts';
import { recordsCommands } from './records.ts';
import { sessionsCommands } from './sessions.ts';
import { readStatus } from './status.ts';

export const assistantCommands = {
  'agent.status': readStatus,
  ...sessionsCommands,
  ...chatCommands,
  ...recordsCommands,
  ...workCommands,
} satisfies Answers;

export function prepareAssistant(sidecar: Sidecar): void {
  prepareChat(sidecar);
  prepareJobs(sidecar);
}
