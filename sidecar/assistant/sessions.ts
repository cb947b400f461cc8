/*
 * Stores the assistant's sessions and messages, and remembers which session is current. Messages
 * point to their session by `session_id`, and their files lie in a folder named by the message id.
 * Records are changed first and files are deleted afterwards without waiting, so a reply doesn't
 * depend on the disk. The commands at the top use the same helpers that are exported to the other
 * modules.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AssistantMessage,
  type AssistantSession,
  type MessageAttachment,
  NEW_SESSION,
} from '../../contract/assistant.ts';
import { count, requiredText } from '../../contract/payload.ts';
import type { Kind, Records } from '../database.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';

export const sessionsCommands = {
  'agent.sessions.list': (_, { records }) => readSessions(records),
  'agent.sessions.create': createSession,
  'agent.sessions.select': selectSession,
  'agent.history': readHistory,
} satisfies Answers;

export interface StoredMessage extends AssistantMessage {
  session_id: string;
  attachments: MessageAttachment[];
}

const SESSIONS: Kind<AssistantSession> = { name: 'assistant_sessions' };
const MESSAGES: Kind<StoredMessage> = { name: 'assistant_messages' };
const CURRENT: Kind<string> = { name: 'assistant_current' };
/** The sessions with an instruction that has no answer yet, by their ids. */
export const UNANSWERED: Kind<string> = { name: 'assistant_unanswered' };

/** Below this folder, each message has one with its attachments. */
const ATTACHMENTS = 'runtime/assistant';

/**
 * `slice` counts UTF-16 units, so an emoji takes up two or more of these 20.
 */
const LONGEST_TITLE = 20;
const MOST_MESSAGES = 200;

/** Newest first. */
export function readSessions(records: Records): readonly AssistantSession[] {
  return records.readAll(SESSIONS).toReversed();
}

export function currentSession(records: Records): string {
  return records.read(CURRENT, 'session') ?? '';
}

export function findSession(records: Records, id: string): AssistantSession {
  const session = records.read(SESSIONS, id);
  if (!session) throw refuse('会话已删除，请新建会话', 'not_found');
  return session;
}

/**
 * An empty session id counts as a missing one: both give the messages of every session.
 */
export function readMessages(records: Records, sessionId?: string): readonly StoredMessage[] {
  const messages = records.readAll(MESSAGES);
  return sessionId ? messages.filter(({ session_id }) => session_id === sessionId) : messages;
}

/** A session is called like the first instruction in it. */
export function addMessage(records: Records, message: StoredMessage): void {
  // Looked up before anything is written, so a message for a deleted session throws and isn't
  // stored.
  const session = findSession(records, message.session_id);
  records.write(MESSAGES, message.id, message);
  // Only a session that still has the default title is named, so later messages don't rename it.
  if (session.title !== NEW_SESSION) return;
  // Trimming first skips leading blank lines: “\n改标题\n谢谢” gives “改标题”. Blank content gives an
  // empty title, and the name of the first attachment is used instead.
  const [title = ''] = message.content.trim().split('\n');
  records.write(SESSIONS, session.id, {
    ...session,
    title: (title || message.attachments[0]?.name || NEW_SESSION).slice(0, LONGEST_TITLE),
  });
}

/**
 * The session's messages stay in the records; `removeMessage` deletes those one at a time.
 */
export function removeSession(records: Records, id: string): void {
  records.remove(SESSIONS, id);
  records.remove(UNANSWERED, id);
  // Otherwise the current id would lead to a session that `findSession` refuses.
  if (currentSession(records) === id) records.remove(CURRENT, 'session');
}

/** The files of its attachments go with it. */
export function removeMessage(id: string, sidecar: Sidecar): void {
  // Any other id may lead to somewhere else on the disk.
  if (!sidecar.records.read(MESSAGES, id)) return;
  sidecar.records.remove(MESSAGES, id);
  removeFiles(id, sidecar);
}

/**
 * The id becomes part of a path that is deleted with all its contents, so the caller has to know
 * that it belongs to a message.
 */
export function removeFiles(messageId: string, { root }: Sidecar): void {
  // Nobody waits for the deletion, and a failure is ignored: the files then stay on the disk.
  void rm(join(root, ATTACHMENTS, messageId), { recursive: true, force: true }).catch(() => {});
}

export function removeAttachment(id: string, index: number, { records, root }: Sidecar): void {
  const message = records.read(MESSAGES, id);
  // An index outside the list gives undefined, and then nothing changes.
  const removed = message?.attachments[index];
  if (!message || !removed) return;
  // Compares the objects themselves, so another attachment with the same name and contents is
  // kept.
  const attachments = message.attachments.filter(attachment => attachment !== removed);
  records.write(MESSAGES, id, { ...message, attachments });
  if (removed.src) void rm(join(root, removed.src), { force: true }).catch(() => {});
}

/** Where a file of a message lies below the project root. */
export function attachmentPath(messageId: string, name: string): string {
  return `${ATTACHMENTS}/${messageId}/${name}`;
}

/** A second new session would only lie beside the first. */
function createSession(_: object, { records }: Sidecar): AssistantSession {
  const [newest] = readSessions(records);
  // Without any session, `newest` is undefined and a new one is made.
  const isUnused = newest && readMessages(records, newest.id).length === 0;
  const session = isUnused ? newest : { id: records.nextId('s'), title: NEW_SESSION };
  records.write(SESSIONS, session.id, session);
  records.write(CURRENT, 'session', session.id);
  return session;
}

function selectSession(request: { session_id: string }, { records }: Sidecar): void {
  // `findSession` throws for an unknown id before the write, so the current session stays as it
  // was.
  records.write(CURRENT, 'session', findSession(records, requiredText(request, 'session_id')).id);
}

function readHistory(request: { session_id: string; limit: number }, { records }: Sidecar) {
  const messages = readMessages(records, requiredText(request, 'session_id'));
  const limit = Math.min(count(request, 'limit', MOST_MESSAGES), MOST_MESSAGES);
  // Takes the last messages in their stored order. With 250 messages and a limit of 50, it starts
  // at 200. With 30, the start would be -20, which `slice` counts from the end and so would lose
  // the first ten; `Math.max` makes it 0.
  return messages
    .slice(Math.max(0, messages.length - limit))
    .map(({ session_id: _, ...message }): AssistantMessage => message);
}
