import { realpath } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { IMAGE_FORMATS } from '../contract/images/formats.ts';
import { localImagePath } from '../contract/images/image-address.ts';
import type { Served } from '../platform/desktop/index.ts';
import { insideFolder, isBelow, readIfPresent } from '../platform/files.ts';

/** The types of files by their extensions. */
const IMAGE_TYPES: Record<string, string> = Object.fromEntries(
  Object.values(IMAGE_FORMATS).flatMap(({ extensions, mime }) =>
    extensions.map(extension => [`.${extension}`, mime]),
  ),
);
const PAGE_TYPES: Record<string, string> = {
  ...IMAGE_TYPES,
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
};

const MISSING: Served = { status: 404, contentType: 'text/plain', body: new Uint8Array() };

/** Answers the page's requests for files: the built screens, and images below the project root. */
export function servePageFiles(screens: string, root: string): (path: string) => Promise<Served> {
  return async path => {
    try {
      const image = localImagePath(path);
      return image === null ? await screenFile(screens, path) : await imageFile(root, image);
    } catch {
      return MISSING;
    }
  };
}

async function screenFile(screens: string, path: string): Promise<Served> {
  const file =
    path === '/' ? join(screens, 'index.html') : insideFolder(screens, decodeURIComponent(path.slice(1)));
  return serve(file, PAGE_TYPES);
}

/** The page knows some images by their absolute path, and others by their path below the root. */
async function imageFile(root: string, shown: string): Promise<Served> {
  const path = resolve(root, shown);
  if (!(await isBelow(root, path))) return MISSING;
  // The type comes from the real file: a link named like an image may lead to another kind of file.
  return serve(await realpath(path), IMAGE_TYPES);
}

async function serve(file: string, types: Record<string, string>): Promise<Served> {
  const contentType = types[extname(file).toLowerCase()];
  const body = contentType && (await readIfPresent(file));
  return body ? { status: 200, contentType, body } : MISSING;
}
