import { lineReader } from '../platform/lines.ts';

// Gives every line back, those that come together in one piece.
const input = lineReader(Number.POSITIVE_INFINITY);
process.stdin.on('data', (piece: Buffer) => {
  const lines = input.read(piece).map(line => `${line}\n`);
  process.stdout.write(lines.join(''));
});
