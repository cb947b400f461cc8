import { StringDecoder } from 'node:string_decoder';

export interface LineReader {
  /** The lines that are complete with this chunk, without their line feeds. */
  read(chunk: Buffer): string[];
  /** The text after the last line feed. */
  rest(): string;
}

export interface LineWriter {
  add(line: string): void;
  /** Writes all lines that were added since the last write. */
  flush(): void;
}

const WRITE_SIZE = 8 * 1024;

/** Splits a stream into lines. A line that is longer than about `limit` characters is cut off. */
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

/**
 * Collects lines, so that a thousand lines don't need a thousand writes. Long texts are written at once, so that the
 * reader can begin with them.
 */
export function lineWriter(write: (lines: string) => void): LineWriter {
  let lines = '';

  function flush(): void {
    if (lines) write(lines);
    lines = '';
  }

  return {
    add(line) {
      if (!lines) process.nextTick(flush);
      lines += `${line}\n`;
      if (lines.length > WRITE_SIZE) flush();
    },
    flush,
  };
}
