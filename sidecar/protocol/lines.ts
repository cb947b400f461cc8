import type { Readable } from 'node:stream';

const LINE_FEED = 10;

/**
 * Hands over the lines of a stream, all that one piece completes at once. Only whole lines are turned into
 * text: a line may take thousands of pieces, and a piece may end within a character.
 */
export function readLines(input: Readable, take: (lines: string[]) => void): void {
  let unfinished: Buffer[] = [];
  const takeText = (bytes: Buffer[]) => take(Buffer.concat(bytes).toString().split('\n'));

  input.on('data', (piece: Buffer) => {
    const end = piece.lastIndexOf(LINE_FEED);
    if (end === -1) {
      unfinished.push(piece);
      return;
    }
    const complete = [...unfinished, piece.subarray(0, end)];
    unfinished = end + 1 < piece.length ? [piece.subarray(end + 1)] : [];
    takeText(complete);
  });
  input.on('end', () => takeText(unfinished));
}
