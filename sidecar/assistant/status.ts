/*
 * Works out the assistant's status anew on each call, from the deletions, the chat and the writing
 * job.
 */
import type { AssistantStatus } from '../../contract/assistant.ts';
import type { Sidecar } from '../sidecar.ts';
import { writingJob } from './agreed-changes.ts';
import { answeringSession } from './chat.ts';
import { isDeleting } from './deletions.ts';
import { currentSession } from './sessions.ts';

export function readStatus(_: object, { records }: Sidecar): AssistantStatus {
  // A session that is being answered comes before one whose job is being written.
  const session_id = answeringSession() || (writingJob(records)?.session_id ?? '');
  return {
    busy: isDeleting(),
    running: session_id !== '',
    session_id,
    current_session_id: currentSession(records),
  };
}
