/*
 * Answers requests to a text model in place of a real service, and offers functions that change
 * such replies for tests. `textServiceOf` tells which known text request a body is, if it is one,
 * and `answerText` builds the usual reply. The other functions take a finished reply and return a
 * changed one: those built on `saying` alter only the JSON text inside the first choice's message,
 * the rest alter the body around it.
 */
import { randomUUID } from 'node:crypto';
import { isRecord } from '../../contract/payload.ts';
import settings from '../../images/oneclick/sop-image-oneclick.config.json' with { type: 'json' };
import {
  answerOneclick,
  type OneclickText,
  oneclickText,
  picturesOf,
  type SentMessage,
} from '../../images/providers/image-provider-test-request/oneclick-answers.ts';
import { type Reply, shrink, textsOn } from './image-answers.ts';
import type { TakenRequest } from './image-service.ts';

export function textServiceOf(body: unknown): OneclickText | undefined {
  const messages = isRecord(body) ? body.messages : undefined;
  return Array.isArray(messages) ? oneclickText(messages, settings) : undefined;
}

export async function answerText({ key, body }: TakenRequest): Promise<Reply> {
  // Without a key, the reply is 401 before the body is looked at.
  if (!key) return { status: 401 };
  const { messages } = body as { messages: SentMessage[] };
  const read = (question: SentMessage) => textsOn(String(picturesOf(question)[0]));
  const answer = await answerOneclick({ messages, settings, read });
  return { headers: { 'x-request-id': randomUUID() }, body: answer };
}

// Other answers than the usual ones.

/** The check finds these faults. */
export function findsFaults(...hard_issues: string[]) {
  // The old check is spread first, so that `passed` and `hard_issues` replace its values.
  return saying(check => ({ ...check, passed: false, hard_issues }));
}

/** The last line isn't read. */
export const missesLine = saying(({ lines }) => ({ lines: (lines as string[]).slice(0, -1) }));

/** Nobody learns what the answer costs. */
export function withoutUsage({ body, ...reply }: Reply): Reply {
  return { ...reply, body: { ...Object(body), usage: undefined } };
}

/** The image has only a quarter of the pixels. */
export async function tooSmall({ body, ...reply }: Reply): Promise<Reply> {
  const { data, ...rest } = body as { data: { url: string }[] };
  const url = await shrink(String(data[0]?.url), 1024);
  return { ...reply, body: { ...rest, data: [{ url }] } };
}

/** The text model says something else. */
export function saying(change: (said: Record<string, unknown>) => object | string) {
  // Works on a clone, because `message.content` is overwritten below and the caller's reply has to
  // stay as it was.
  return ({ body, ...reply }: Reply): Reply => {
    const answer = structuredClone(body) as { choices: [{ message: { content: string } }] };
    const { message } = answer.choices[0];
    const said = change(JSON.parse(message.content));
    // A string goes out unchanged, so a test can also send content that isn't valid JSON.
    message.content = typeof said === 'string' ? said : JSON.stringify(said);
    return { ...reply, body: answer };
  };
}
