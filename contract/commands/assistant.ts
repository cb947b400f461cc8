import type {
  AssistantMessage,
  AssistantSession,
  AssistantStatus,
  Instruction,
  RecordsReply,
  RecordsRequest,
  SessionWork,
  ShownJob,
} from '../assistant.ts';
import { type Nothing, page } from './declare.ts';

/** The conversations with the assistant, and its work. */
export const assistantCommands = {
  'agent.status': page.toSidecar<Nothing, AssistantStatus>(),
  /** Newest first. */
  'agent.sessions.list': page.toSidecar<Nothing, readonly AssistantSession[]>(),
  'agent.sessions.create': page.toSidecar<Nothing, AssistantSession>(),
  'agent.sessions.select': page.toSidecar<{ session_id: string }, void>(),
  /** The last messages of a session, in the order in which they were said. */
  'agent.history': page.toSidecar<{ session_id: string; limit: number }, AssistantMessage[]>(),
  /**
   * Answers when the assistant has. Its answer comes in pieces, each the `text` of an event `agent.delta`, and is part of the
   * history then.
   */
  'agent.chat': page.toSidecar<Instruction, void>(),
  'agent.records': page.toSidecar<RecordsRequest, RecordsReply>(),
  'agent.work.list': page.toSidecar<{ session_id: string }, SessionWork>(),
  /** Writes what the seller has seen, or goes on after an interruption. It can answer as soon as the work has begun. */
  'agent.work.execute': page.toSidecar<ShownJob, void>(),
  'agent.work.cancel': page.toSidecar<ShownJob, void>(),
  /** Goes on with the session's last run after a check. */
  'agent.resume': page.toSidecar<{ session_id: string }, void>(),
};
