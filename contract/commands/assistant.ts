import type { RecordsReply, RecordsRequest } from '../assistant.ts';
import { page } from './declare.ts';

/** The conversations with the assistant, and its work. */
export const assistantCommands = {
  'agent.status': page.toSidecar(),
  'agent.sessions.list': page.toSidecar(),
  'agent.sessions.create': page.toSidecar(),
  'agent.sessions.select': page.toSidecar(),
  'agent.history': page.toSidecar(),
  'agent.chat': page.toSidecar(),
  'agent.records': page.toSidecar<RecordsRequest, RecordsReply>(),
  'agent.work.list': page.toSidecar(),
  'agent.work.execute': page.toSidecar(),
  'agent.work.cancel': page.toSidecar(),
  'agent.resume': page.toSidecar(),
};
