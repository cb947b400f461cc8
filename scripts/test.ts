import { spawn } from 'node:child_process';
import { globSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { openDisplay } from './display.ts';
import { buildScreens } from './screens.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
const only = process.argv.slice(2);

/** Runs one of the project's own tools and answers whether it was content. */
async function run(name: string, parameters: string[]): Promise<boolean> {
  const began = performance.now();
  const child = spawn(process.execPath, parameters, { cwd: root, stdio: 'inherit' });
  const passed = await new Promise<boolean>(resolve => child.on('exit', code => resolve(code === 0)));
  const seconds = ((performance.now() - began) / 1000).toFixed(1);
  console.log(`${passed ? 'ok    ' : 'FAILED'} ${name} (${seconds} s)`);
  return passed;
}

const tool = (path: string) => `node_modules/${path}`;
const types = (project: string) => run(`types: ${project}`, [tool('typescript/bin/tsc'), '-p', project]);

const tests = globSync('{contract,platform,host,sidecar,screens,tests,scripts}/**/*.test.{ts,tsx}', {
  cwd: root,
})
  .filter(file => only.length === 0 || only.some(part => file.includes(part)))
  .toSorted();
const ofScreens = tests.filter(file => file.endsWith('.tsx'));
const ofModules = tests.filter(file => file.endsWith('.ts') && !file.startsWith('tests/'));
const ofRoads = tests.filter(file => file.endsWith('.ts') && file.startsWith('tests/'));

const display = await openDisplay();
await buildScreens();
const results: boolean[] =
  only.length > 0
    ? []
    : await Promise.all([
        types('tsconfig.node.json'),
        types('tsconfig.page.json'),
        types('tsconfig.tests.json'),
        run('lint and format', [tool('@biomejs/biome/bin/biome'), 'ci']),
      ]);
if (ofModules.length > 0) results.push(await run('modules', ['--test', ...ofModules]));
if (ofScreens.length > 0) {
  results.push(await run('screens', ['--import', './tests/setup/screens.ts', '--test', ...ofScreens]));
}
// One after another: they look at real windows, and only one window can have the focus.
if (ofRoads.length > 0) results.push(await run('roads', ['--test', '--test-concurrency=1', ...ofRoads]));
display.stop();
process.exitCode = results.every(Boolean) ? 0 : 1;
