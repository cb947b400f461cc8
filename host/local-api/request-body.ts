/*
 * Reads the body of a request into a record and counts its bytes on the way, so that one over 1
 * MiB is refused before the rest is read. An empty body counts as `{}`.
 */
import type { IncomingMessage } from 'node:http';
import type { Payload } from '../../contract/commands/index.ts';
import { isRecord, isTooDeep } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';

const LARGEST_BODY = 1024 * 1024;

export async function readBody(request: IncomingMessage): Promise<Payload> {
  const pieces: Buffer[] = [];
  let size = 0;
  // The connection must stay open, because a refusal is sent on it.
  for await (const piece of request.iterator({ destroyOnReturn: false })) {
    size += piece.length;
    if (size > LARGEST_BODY) throw refuse('请求超过1MB', 413);
    pieces.push(piece);
  }
  return size === 0 ? {} : parse(Buffer.concat(pieces));
}

function parse(bytes: Buffer): Payload {
  let body: unknown;
  try {
    // `fatal` makes invalid UTF-8 throw, where the decoder would otherwise put in replacement
    // characters.
    body = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {}
  if (!isRecord(body) || isTooDeep(body)) throw refuse('JSON无效', 400);
  return body;
}
