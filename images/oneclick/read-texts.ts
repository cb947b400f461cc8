import type { ImageCopy } from './set-record.ts';

/** What has to stand on an image, without its spaces. */
export function expectedLines({ title, subtitle, labels }: ImageCopy): string[] {
  return [title, subtitle, ...labels.map(({ text }) => text)].map(plain).filter(Boolean);
}

/** Which lines are missing on an image, and which nobody has planned. A line that is wanted twice has to be there twice. */
export function compareOcr(expected: string[], observed: string[]): { missing: string[]; extra: string[] } {
  const extra = observed.map(plain).filter(Boolean);
  const missing = expected
    .map(plain)
    .filter(Boolean)
    .filter(line => {
      const place = extra.indexOf(line);
      if (place >= 0) extra.splice(place, 1);
      return place < 0;
    });
  return { missing, extra };
}

function plain(line: string): string {
  return line.replaceAll(/\s/g, '');
}
