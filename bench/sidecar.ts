import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { ensureLocalPaths, findPaths } from '../host/paths.ts';
import { createSidecar } from '../host/sidecar/index.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { medianRatio } from './median-ratio.ts';

const COMMANDS = 1000;
const ECHO = fileURLToPath(new URL('./echo.ts', import.meta.url));

/** A thousand commands in flight to the sidecar, against a child that only echoes their lines. */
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
  const echoed = createInterface({ input: echo.stdout });

  const commands = async () => {
    const began = performance.now();
    await Promise.all(Array.from({ length: COMMANDS }, () => sidecar.invoke('system.ping')));
    return performance.now() - began;
  };
  const lines = async () => {
    const began = performance.now();
    const done = Promise.withResolvers<void>();
    let open = COMMANDS;
    const count = (line: string) => {
      JSON.parse(line);
      open -= 1;
      if (open === 0) done.resolve();
    };
    echoed.on('line', count);
    for (let id = 1; id <= COMMANDS; id += 1) {
      echo.stdin.write(`${JSON.stringify({ request_id: String(id), type: 'system.ping', payload: {} })}\n`);
    }
    await done.promise;
    echoed.off('line', count);
    return performance.now() - began;
  };
  try {
    for (let round = 0; round < 20; round += 1) await medianRatio(1, commands, lines);
    return await medianRatio(101, commands, lines);
  } finally {
    echo.kill();
    await sidecar.end({ force: true });
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
