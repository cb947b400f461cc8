import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { ensureLocalPaths, findPaths } from '../host/paths.ts';
import { createExchange } from '../host/sidecar/exchange.ts';
import { createSidecar } from '../host/sidecar/index.ts';
import { lineReader } from '../platform/lines.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { medianRatio } from './median-ratio.ts';

const COMMANDS = 1000;
const ROUNDS = 201;
const ECHO = fileURLToPath(new URL('./echo.ts', import.meta.url));

/** A thousand commands in flight to the sidecar, against the same lines to a child that only gives them back. */
export async function sidecarFigure(): Promise<number> {
  const root = projectFolder();
  const paths = { ...findPaths(), root };
  ensureLocalPaths(paths);
  const unasked = async () => {};
  const sidecar = createSidecar({
    ...paths,
    machineId: () => 'bench',
    recoveryFaults: false,
    log: () => {},
    post: () => {},
    handlers: {
      'multi_link.image_request': unasked,
      'multi_link.sku_preview_request': unasked,
      'commander.desktop_action': unasked,
    },
  });
  const echo = spawn(process.execPath, [ECHO], { stdio: ['pipe', 'pipe', 'inherit'] });
  let echoed = () => {};
  const exchange = createExchange({ send: line => echo.stdin.write(line), onEvent: () => echoed() });
  const output = lineReader(Number.POSITIVE_INFINITY);
  echo.stdout.on('data', chunk => output.read(chunk).forEach(exchange.receive));

  const commands = async () => {
    const began = performance.now();
    await Promise.all(Array.from({ length: COMMANDS }, () => sidecar.invoke('system.ping')));
    return performance.now() - began;
  };
  const lines = async () => {
    const began = performance.now();
    const { promise, resolve } = Promise.withResolvers<void>();
    let open = COMMANDS;
    echoed = () => {
      open -= 1;
      if (open === 0) resolve();
    };
    echo.stdin.cork();
    for (let sent = 0; sent < COMMANDS; sent += 1) void exchange.request('system.ping', {});
    echo.stdin.uncork();
    await promise;
    return performance.now() - began;
  };
  try {
    // Both children get as quick as they will be.
    await medianRatio(ROUNDS, commands, lines);
    return await medianRatio(ROUNDS, commands, lines);
  } finally {
    echo.kill();
    await sidecar.end({ force: true });
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
