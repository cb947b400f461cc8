import { StringDecoder } from 'node:string_decoder';

export interface LineReader {
  /** The lines that a chunk completes, without their line feeds. */
  read(chunk: Buffer): string[];
  /** What has come since the last line feed. */
  rest(): string;
}

/** Cuts a stream into lines. A line that has passed `limit` characters grows no further: its end is dropped. */
export function lineReader(limit: number): LineReader {
  const decoder = new StringDecoder('utf8');
  let unfinished = '';
  return {
    read(chunk) {
      const lines = decoder.write(chunk).split('\n');
      if (unfinished.length <= limit) unfinished += lines[0];
      if (lines.length === 1) return [];
      lines[0] = unfinished;
      unfinished = lines.pop() ?? '';
      return lines;
    },
    rest: () => unfinished,
  };
}
