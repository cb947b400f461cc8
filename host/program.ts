import { join } from 'node:path';
import { inspect } from 'node:util';
import { APP_TITLE } from '../contract/app.ts';
import { isLoopback, openDesktop, WindowClosedError } from '../platform/desktop/index.ts';
import { showError } from '../platform/error-box.ts';
import { messageOf } from '../platform/failure.ts';
import { type Instance, takeInstance } from '../platform/instance.ts';
import { ensureLocalPaths, type Paths } from './paths.ts';
import type { RunningHost } from './start.ts';
import { createStartupLog, type Log } from './startup-log.ts';
import { FIRST_COLORS } from './window-theme.ts';

/** One run of the program, from the first line of its log until its window is closed. Ends the process. */
export async function runProgram(paths: Paths): Promise<void> {
  const log = createStartupLog(join(paths.root, 'runtime', 'logs'));
  logFailures(log);
  try {
    log(`starting ${process.pid}`);
    ensureLocalPaths(paths);
    log('local folders ready');
  } catch (error) {
    await showError(`${APP_TITLE} 无法启动`, `不能准备本地文件夹：${paths.root}\n${messageOf(error)}`);
    process.exit(1);
  }

  let host: RunningHost | undefined;
  let instance: Instance | null = null;
  try {
    instance = await takeInstance(paths.root, () => void host?.window.focus());
    if (!instance) {
      console.log(`${APP_TITLE} 已经打开，它的窗口已切换到前台`);
      process.exit(0);
    }
    host = await openHost(paths, log);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, host.close);
    host.window.on('closed', instance.leave);
    await host.ended;
    process.exit(0);
  } catch (error) {
    // The seller may close the window before it is ready.
    if (error instanceof WindowClosedError) process.exit(0);
    log(`start failed ${inspect(error)}`);
    await instance?.release();
    await showError(`${APP_TITLE} 无法启动`, messageOf(error));
    process.exit(1);
  }
}

/** The browser takes longest to come up: it is on its way before the rest of the program is even read. */
export async function openHost(paths: Paths, log: Log): Promise<RunningHost> {
  const profile = join(paths.root, 'runtime', 'app-data', 'session');
  const desktop = openDesktop({
    profile,
    title: APP_TITLE,
    background: FIRST_COLORS.background,
    address: pageAddress(process.env.VENDARA_PAGE_URL, paths),
  });
  const { startHost } = await import('./start.ts');
  return startHost(desktop, paths, log);
}

/** The server of a developer who works on the screens, if any. A packaged program listens to no such wish. */
export function pageAddress(
  wished: string | undefined,
  { packaged }: Pick<Paths, 'packaged'>,
): string | undefined {
  if (packaged || !wished || !URL.canParse(wished)) return undefined;
  return isLoopback(new URL(wished)) ? wished : undefined;
}

/** Nothing that fails unseen ends the program: the seller's other work goes on. */
function logFailures(log: Log): void {
  process.on('uncaughtException', error => log(`uncaughtException ${error?.stack ?? error}`));
  process.on('unhandledRejection', reason => {
    const { stack, input, base, code } = (reason ?? {}) as Record<string, unknown>;
    log(`unhandledRejection ${stack ?? reason} details=${JSON.stringify({ input, base, code })}`);
  });
}
