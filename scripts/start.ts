/*
 * Launches the program as a child process and ends with its exit code. Beforehand it looks for a
 * display, brings the pages up to date and, depending on the switches, sets up made-up products or
 * simulated images. The child inherits this process's environment, so whatever is set there must
 * be set before the spawn.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { config } from '../images/oneclick/config.ts';
import { openResponder } from '../images/providers/image-provider-test-request/index.ts';
import { findDisplay } from './display.ts';
import { prepareImageSimulation } from './image-simulation/index.ts';
import { buildScreens } from './screens.ts';

let program: ChildProcess | undefined;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    // Until the child runs, a signal ends the start at once. Afterwards this process stays, so
    // that the exit handler below can still remove the samples.
    if (!program) process.exit(1);
    // A Windows console tells the program itself, and `kill` would end it at once.
    if (process.platform !== 'win32') program.kill(signal);
  });
}

const virtual = await findDisplay();
buildScreens();
if (virtual) {
  console.log(`No display here: the window opens on a virtual one, DISPLAY=${process.env.DISPLAY}`);
}

const samples = process.argv.includes('--sample-pages')
  ? await (await import('./sample-pages.ts')).openSamplePages()
  : undefined;
/**
 * With sample pages, the simulation below is also prepared in the temporary project, not in the
 * checkout.
 */
const root = samples?.project ?? file('..');
if (process.argv.includes('--image-simulation')) {
  prepareImageSimulation(root);
  await openResponder(root, config);
  process.env.SOP_TEXT_PROVIDER_SIMULATION = '1';
  console.log(
    '接下来打开的窗口，AI图片都是模拟的，不收费。下次不加 --image-simulation 启动，就换回真实做图。',
  );
  console.log(
    'In the window that opens now, AI images are simulated and cost nothing. After the next start without --image-simulation, they are real again.',
  );
}
const main = samples ? [file('../tests/setup/run-program.ts'), root] : [file('../host/main.ts')];
program = spawn(process.execPath, [...main, ...process.argv.slice(2)], { stdio: 'inherit' });
program.on('exit', async code => {
  await samples?.close();
  // The code is null when a signal ended the child, and that counts as 1.
  process.exit(code ?? 1);
});

function file(path: string): string {
  return fileURLToPath(new URL(path, import.meta.url));
}
