import { globSync } from 'node:fs';
import { sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));

/** With them, a file's process ends although a failed test has left something open, and no result is lost. */
export const TEST_OPTIONS = ['--require', './tests/setup/whole-results.ts', '--test', '--test-force-exit'];

export interface TestFiles {
  /** They need nothing but Node. */
  modules: string[];
  /** They open a browser that nobody sees, as for drawing. */
  browsers: string[];
  screens: string[];
  /** They open windows. */
  windows: string[];
}

/** The tests whose paths contain one of these parts. Without parts, all tests. */
export function findTests(parts: string[] = []): TestFiles {
  const wanted = parts.map(withSlashes);
  const exclude = ['node_modules', 'dist-web', 'release', 'runtime'];
  const tests = globSync('**/*.test.{ts,tsx}', { cwd: root, exclude })
    .map(withSlashes)
    .filter(file => wanted.length === 0 || wanted.some(part => file.includes(part)))
    .toSorted();
  const windows = tests.filter(file => /^(tests|platform\/desktop)\//.test(file));
  const screens = tests.filter(file => file.startsWith('screens/'));
  const others = tests.filter(file => !windows.includes(file) && !screens.includes(file));
  const browsers = others.filter(file => file.endsWith('.browser.test.ts'));
  const modules = others.filter(file => !browsers.includes(file));
  return { modules, browsers, screens, windows };
}

/** Windows writes paths with a backslash. */
function withSlashes(path: string): string {
  return path.replaceAll(sep, '/');
}
