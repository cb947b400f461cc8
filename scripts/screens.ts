/*
 * Rebuilds the web pages with Vite, but only when the built index.html is missing or not newer
 * than its sources.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const SOURCES = ['screens', 'contract', 'vite.config.ts', 'package-lock.json'];

/** Builds the pages when one of their sources is newer than the last build. */
export function buildScreens(): void {
  const built = join(root, 'dist-web', 'index.html');
  const newest = Math.max(...SOURCES.map(source => newestChange(join(root, source))));
  // Equal times also lead to a build: with both at 1000, `1000 > 1000` is false, so a change in
  // the same instant isn't missed.
  if (existsSync(built) && statSync(built).mtimeMs > newest) return;
  const vite = join(root, 'node_modules/vite/bin/vite.js');
  const { status } = spawnSync(process.execPath, [vite, 'build', '--logLevel', 'warn'], {
    cwd: root,
    stdio: 'inherit',
  });
  if (status !== 0) throw new Error('The pages could not be built');
}

function newestChange(path: string): number {
  const own = statSync(path);
  if (!own.isDirectory()) return own.mtimeMs;
  // The folder's own time counts too, because deleting a file leaves no newer file behind, only a
  // newer folder.
  return Math.max(own.mtimeMs, ...readdirSync(path).map(name => newestChange(join(path, name))));
}
