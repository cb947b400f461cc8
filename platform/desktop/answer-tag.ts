import { randomUUID } from 'node:crypto';
import { textDigest } from '../digest.ts';

const tags = new WeakMap<object, string>();

/**
 * A short text that tells whether an answer is the same as an earlier one. What is frozen is never read for it, however
 * large it is: the same object has the same content.
 */
export function answerTag(answer: unknown): string {
  return textDigest(JSON.stringify(answer, (_, part) => (Object.isFrozen(part) ? tagOf(part) : part)));
}

function tagOf(part: unknown): unknown {
  // Texts, numbers and null count as frozen, too.
  if (typeof part !== 'object' || part === null) return part;
  const tag = tags.get(part) ?? randomUUID();
  tags.set(part, tag);
  return tag;
}
