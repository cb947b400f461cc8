import { type ChildProcess, spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { openDisplay } from './display.ts';
import { buildScreens } from './screens.ts';
import { findTests, TEST_OPTIONS } from './test-files.ts';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Parts of file names. With them, only tests with such a name run, and types and style aren't checked. */
const wanted = process.argv.slice(2);

/** Only a test that can't end takes a run so long. */
const LONGEST_RUN_MINUTES = 40;

/** The tools that are at work. */
const atWork = new Map<ChildProcess, string>();

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));
process.once('exit', () => {
  for (const child of atWork.keys()) child.kill();
});

/** Runs one of the project's tools and returns whether it has succeeded. */
async function run(name: string, parameters: string[]): Promise<boolean> {
  const began = performance.now();
  const child = spawn(process.execPath, parameters, { cwd: root, stdio: 'inherit' });
  atWork.set(child, name);
  const passed = await new Promise<boolean>(resolve => child.on('exit', code => resolve(code === 0)));
  atWork.delete(child);
  const seconds = ((performance.now() - began) / 1000).toFixed(1);
  console.log(`${passed ? 'ok    ' : 'FAILED'} ${name} (${seconds} s)`);
  return passed;
}

/** Ends the run. Node's test runner says which files it was in. */
function endRun(): void {
  const names = [...atWork.values()].join(', ');
  console.log(`FAILED ${names}: ended, because the run has taken ${LONGEST_RUN_MINUTES} minutes`);
  for (const child of atWork.keys()) {
    child.once('exit', () => process.exit(1));
    child.kill('SIGINT');
  }
}

function check(): Promise<boolean[]> {
  const types = (project: string) => run(project, ['node_modules/typescript/bin/tsc', '-p', project]);
  return Promise.all([
    types('tsconfig.node.json'),
    types('tsconfig.page.json'),
    types('tsconfig.tests.json'),
    run('lint and format', ['node_modules/@biomejs/biome/bin/biome', 'ci', '--colors=off']),
  ]);
}

async function runTests(name: string, files: string[], ...options: string[]): Promise<boolean[]> {
  return files.length === 0
    ? []
    : [await run(name, [...options, ...TEST_OPTIONS, '--test-timeout=120000', ...files])];
}

const { modules, browsers, screens, windows } = findTests(wanted);
if (modules.length + browsers.length + screens.length + windows.length === 0) {
  throw new Error(`No test has a name with ${wanted.join(' or ')}`);
}

setTimeout(endRun, LONGEST_RUN_MINUTES * 60_000).unref();
await openDisplay();
buildScreens();
const passed = [
  ...(wanted.length === 0 ? await check() : []),
  ...(await runTests('modules', [...modules, ...browsers])),
  ...(await runTests('screens', screens, '--import', './tests/setup/screens.ts')),
  // One after the other: they use real windows, and only one window can have the focus.
  ...(await runTests('windows', windows, '--test-concurrency=1')),
];
process.exitCode = passed.every(Boolean) ? 0 : 1;
