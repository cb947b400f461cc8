/*
 * Times batches of pings over two routes, the sidecar and a plain child process, and returns the
 * ratio. Both batch functions resolve to elapsed milliseconds, which `medianRatio` turns into one
 * figure. The echo process stays up through both series, so its start isn't measured again with
 * each batch.
 */
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { ensureLocalPaths, findPaths } from '../host/paths.ts';
import { createSidecar } from '../host/sidecar/index.ts';
import { createRequests } from '../host/sidecar/requests.ts';
import { lineReader } from '../platform/lines.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { medianRatio } from './median-ratio.ts';

const COMMANDS = 1000;
const ROUNDS = 201;
const ECHO = fileURLToPath(new URL('./echo.ts', import.meta.url));

/** The time for a thousand commands to the sidecar ÷ the time for the same lines to a process that returns them. */
export async function sidecarFigure(): Promise<number> {
  const root = projectFolder();
  const paths = { ...findPaths(), root };
  ensureLocalPaths(paths);
  const notUsed = async () => {};
  const sidecar = createSidecar({
    ...paths,
    machineId: () => 'bench',
    recoveryFaults: () => false,
    log: () => {},
    post: () => {},
    handlers: {
      'multi_link.image_request': notUsed,
      'multi_link.sku_preview_request': notUsed,
      'commander.desktop_action': notUsed,
    },
  });
  const echo = spawn(process.execPath, [ECHO], { stdio: ['pipe', 'pipe', 'inherit'] });
  let onLine = () => {};
  // The arrow looks up `onLine` when an event arrives, so each batch can put in its own counter.
  // Passing `onLine` directly would keep the empty function.
  const requests = createRequests({ write: line => echo.stdin.write(`${line}\n`), onEvent: () => onLine() });
  const output = lineReader(Number.POSITIVE_INFINITY);
  echo.stdout.on('data', chunk => output.read(chunk).forEach(requests.receive));

  const commands = async () => {
    const began = performance.now();
    // The pings don't wait for each other, so the time ends with the slowest answer.
    await Promise.all(Array.from({ length: COMMANDS }, () => sidecar.invoke('system.ping')));
    return performance.now() - began;
  };
  const lines = async () => {
    const began = performance.now();
    const { promise, resolve } = Promise.withResolvers<void>();
    let open = COMMANDS;
    onLine = () => {
      open -= 1;
      if (open === 0) resolve();
    };
    // Corked writes gather in memory and leave together. `uncork` has to come before the await, or
    // the lines would still be held back while the batch waits for them.
    echo.stdin.cork();
    // These promises are ignored: the batch ends when 1000 events have counted `open` down to 0.
    for (let sent = 0; sent < COMMANDS; sent += 1) void requests.send('system.ping', {});
    echo.stdin.uncork();
    await promise;
    return performance.now() - began;
  };
  try {
    // The first rounds don't count: both processes get faster during them.
    await medianRatio(ROUNDS, commands, lines);
    return await medianRatio(ROUNDS, commands, lines);
  } finally {
    echo.kill();
    // The folder goes last, since files still held open in it can make its removal fail.
    await sidecar.end({ force: true });
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
