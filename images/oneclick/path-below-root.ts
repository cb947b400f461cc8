import { relative, sep } from 'node:path';

/** A path as sets keep it: from the project root, and the same on every system. */
export function pathBelow(root: string, path: string): string {
  return relative(root, path).replaceAll(sep, '/');
}
