/*
 * Takes one instruction at a time: stores it with its files, speaks the answer in small pieces and
 * stores the answer at the end. What is in progress is held in memory, where a deletion can look
 * it up and stop it. A stored mark per session covers the time between instruction and answer, so
 * that the next process can tell what was cut off. The preparation belongs at the start, before
 * any instruction is taken, because it closes whatever is still marked.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Instruction, MessageAttachment } from '../../contract/assistant.ts';
import { checkAttachmentLimits, extensionOf } from '../../contract/assistant-attachments.ts';
import { IMAGE_EXTENSIONS } from '../../contract/images/formats.ts';
import { asList, isRecord, requiredText, text } from '../../contract/payload.ts';
import { MODEL_BUSY } from '../../contract/recognized-messages.ts';
import { messageOf } from '../../platform/failure.ts';
import { replaceFile } from '../../platform/files.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { writingJob } from './agreed-changes.ts';
import {
  addMessage,
  attachmentPath,
  findSession,
  removeFiles,
  type StoredMessage,
  UNANSWERED,
} from './sessions.ts';
import { answerTo } from './understood-sentences.ts';

export const chatCommands = {
  'agent.chat': takeInstruction,
} satisfies Answers;

interface SentFile {
  name: string;
  size: number;
  data: string;
}

const ATTACHMENTS_UNREAD = '附件已保存，但没有读取：这台电脑没有连接语言模型。';
const INTERRUPTED = '软件中途关闭了，这条指令没有处理完。请再发送一次。';

/**
 * One place for the sessions together, so an instruction in one session keeps the others waiting
 * too.
 */
let answering: { session_id: string; stop: AbortController } | null = null;

/** Says so where the last process has ended before its answer. */
export function prepareChat(sidecar: Sidecar): void {
  const { records } = sidecar;
  records.change(() => {
    // Storing the answer also removes the mark, so a further start doesn't say it again.
    for (const session_id of records.readAll(UNANSWERED)) storeAnswer(session_id, INTERRUPTED, sidecar);
  });
}

/** The session whose instruction is being answered. Empty without one. */
export function answeringSession(): string {
  return answering?.session_id ?? '';
}

/** Ends an answer that nobody will read. */
export function stopAnswer(): void {
  // Takes effect at a pause between two pieces. Files that are being stored are finished first,
  // and the session counts as being answered until then.
  answering?.stop.abort();
}

async function takeInstruction(instruction: Instruction, sidecar: Sidecar): Promise<void> {
  const { records } = sidecar;
  const session_id = findSession(records, requiredText(instruction, 'session_id')).id;
  const content = text(instruction, 'content').trim();
  const files = sentFiles(instruction);
  // There must be no await between this check and the setting of answering below, or two
  // instructions could both pass.
  if (answering || writingJob(records)) throw refuse(MODEL_BUSY, 'busy');
  if (!content && files.length === 0) throw refuse('请先写下要做的事', 'empty');
  // Nothing is written before the first wait: what is refused on a full disk must not go on.
  const id = randomUUID();
  const stop = new AbortController();
  answering = { session_id, stop };
  try {
    await storeInstruction({ id, session_id, role: 'user', content }, files, sidecar);
    // This gives the text and what is to be prepared. The latter waits until everything is spoken,
    // so a stopped answer doesn't carry it out.
    const answer = answerTo(content, session_id, sidecar);
    const said = files.length > 0 ? `${answer.text}\n${ATTACHMENTS_UNREAD}` : answer.text;
    await speak(said, session_id, stop.signal, sidecar);
    records.change(() => {
      answer.act?.();
      storeAnswer(session_id, said, sidecar);
    });
  } catch (error) {
    // A stop makes the pause reject with an abort error. The caller gets a refusal that it can
    // show instead.
    throw stop.signal.aborted ? refuse('已停止', 'stopped') : error;
  } finally {
    // Needed after failures too: if it stayed set, later instructions would be refused as busy.
    answering = null;
  }
}

function sentFiles({ attachments }: Instruction): SentFile[] {
  const files = asList(attachments).filter(isRecord).map(sentFile);
  try {
    checkAttachmentLimits([], files);
  } catch (error) {
    throw refuse(messageOf(error), 'invalid_attachment');
  }
  return files;
}

function sentFile(file: object): SentFile {
  const data = text(file, 'data');
  // The size is worked out from the data, not taken from the sender: “cG5n” counts as 3 bytes.
  return { name: requiredText(file, 'name'), size: Buffer.byteLength(data, 'base64'), data };
}

/** When it can't be stored, such as on a full disk, none of its files stays behind. */
async function storeInstruction(
  message: Omit<StoredMessage, 'attachments'>,
  files: SentFile[],
  sidecar: Sidecar,
): Promise<void> {
  const { records } = sidecar;
  const { id, session_id } = message;
  try {
    // The files come first, because the message has to name their places.
    const attachments = await storeFiles(id, files, sidecar);
    records.change(() => {
      addMessage(records, { ...message, attachments });
      records.write(UNANSWERED, session_id, session_id);
    });
  } catch (error) {
    removeFiles(id, sidecar);
    throw error;
  }
}

/** The files get names of their own: those of the seller may mean another place on the disk. */
async function storeFiles(messageId: string, files: SentFile[], { root }: Sidecar) {
  const stored: MessageAttachment[] = [];
  for (const { name, data } of files) {
    const extension = extensionOf(name);
    // Numbered from 1 by the files stored so far, so two files of the same name don't collide.
    const src = attachmentPath(messageId, `${stored.length + 1}.${extension}`);
    await replaceFile(join(root, src), Buffer.from(data, 'base64'));
    stored.push({ name, kind: IMAGE_EXTENSIONS.includes(extension) ? 'image' : 'text', src });
  }
  return stored;
}

async function speak(answer: string, session_id: string, signal: AbortSignal, sidecar: Sidecar) {
  // At most 8 characters a piece: 20 become 8, 8 and 4. The flags keep line breaks in the text and
  // don't cut an emoji's surrogate pair in two.
  const pieces = answer.match(/.{1,8}/gsu) ?? [];
  // Spreads the time over the pieces: 300 ms and 3 pieces give 100 ms before each. An empty answer
  // has no pieces, so the division by zero is never used.
  const pauseMs = sidecar.script().model_ms / pieces.length;
  for (const text of pieces) {
    if (pauseMs > 0) await pause(pauseMs, undefined, { signal });
    sidecar.emit({ type: 'agent.delta', session_id, text });
  }
}

/**
 * Both callers run this inside a change, which keeps the answer and the removal of the mark
 * together.
 */
function storeAnswer(session_id: string, content: string, { records }: Sidecar): void {
  const id = records.nextId('m');
  addMessage(records, { id, session_id, role: 'assistant', content, attachments: [] });
  records.remove(UNANSWERED, session_id);
}
