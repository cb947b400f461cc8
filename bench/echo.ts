import { lineReader } from '../platform/lines.ts';

// Returns every line. Lines that arrive together are returned in one write.
const input = lineReader(Number.POSITIVE_INFINITY);
process.stdin.on('data', (chunk: Buffer) => {
  const lines = input.read(chunk).map(line => `${line}\n`);
  process.stdout.write(lines.join(''));
});
