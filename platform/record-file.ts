import { createHash } from 'node:crypto';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { isRecord } from '../contract/payload.ts';
import { frozen } from './frozen.ts';

// The file of a record store is one JSON object, with each record under its id. It may be very large. So it is read and
// written in small steps, and the program can do other work between them.

const RECORD_BORDER = ',\n  "';
const WRITTEN_AT_ONCE = 32 * 1024;
const DIGESTED_AT_ONCE = 1024 * 1024;

/** Fails when the file is damaged. */
export async function readRecords(bytes: Buffer): Promise<Map<string, object>> {
  // Somebody may have edited the file and changed its layout. Then it is read in one step.
  return await collectRecords(jsonParts(bytes)).catch(() => collectRecords([decode(bytes)]));
}

async function collectRecords(parts: Iterable<string>): Promise<Map<string, object>> {
  const records = new Map<string, object>();
  for (const part of parts) {
    addRecords(records, JSON.parse(part));
    await letOthersRun();
  }
  return records;
}

/**
 * Adds records that were read from JSON. Nobody can change them any more. Fails when one of them isn't a record with
 * its own id.
 */
export function addRecords(records: Map<string, object>, added: unknown): void {
  if (!isRecord(added)) throw new Error('The records are no object');
  for (const [id, record] of Object.entries(added)) {
    if (!isRecord(record) || record.id !== id) throw new Error(`The entry ${id} is not that record`);
    records.set(id, frozen(record));
  }
}

/** Splits the file between its records. Each part is a complete JSON object. */
function* jsonParts(bytes: Buffer): Generator<string> {
  let opening = '';
  let start = 0;
  for (;;) {
    const border = bytes.indexOf(RECORD_BORDER, start);
    if (border === -1) break;
    yield `${opening}${decode(bytes.subarray(start, border))}}`;
    opening = '{';
    start = border + 1;
  }
  yield opening + decode(bytes.subarray(start));
}

function decode(bytes: Buffer): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}

/** The content of the file, with the layout that `JSON.stringify` gives it with two spaces. */
export async function* fileContent(records: readonly { id: string }[]): AsyncGenerator<Buffer> {
  let text = '';
  for (const piece of jsonPieces(Object.fromEntries(records.map(record => [record.id, record])))) {
    text += piece;
    if (text.length < WRITTEN_AT_ONCE) continue;
    yield Buffer.from(text);
    text = '';
    await letOthersRun();
  }
  yield Buffer.from(text);
}

/**
 * `JSON.stringify` would return one very long text. That blocks the program, and so does freeing the memory afterwards.
 */
function* jsonPieces(value: object, lineStart = '\n'): Generator<string> {
  const isList = Array.isArray(value);
  const partStart = `${lineStart}  `;
  let border = isList ? '[' : '{';
  for (const [name, part] of Object.entries(value)) {
    const start = border + partStart + (isList ? '' : `${JSON.stringify(name)}: `);
    border = ',';
    if (isObject(part)) {
      yield start;
      yield* jsonPieces(part, partStart);
    } else {
      yield start + JSON.stringify(part);
    }
  }
  const closing = isList ? ']' : '}';
  yield border === ',' ? lineStart + closing : border + closing;
}

export async function digestOf(bytes: Buffer): Promise<string> {
  const digest = createHash('sha256');
  for (let start = 0; start < bytes.length; start += DIGESTED_AT_ONCE) {
    digest.update(bytes.subarray(start, start + DIGESTED_AT_ONCE));
    await letOthersRun();
  }
  return digest.digest('hex');
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
