import { join } from 'node:path';
import { inspect } from 'node:util';
import { APP_TITLE } from '../contract/app.ts';
import { DISK_FULL } from '../contract/recognized-messages.ts';
import { leaveSimulation } from '../images/providers/image-provider-test-request/simulation.ts';
import { isLoopback, openDesktop, WindowClosedError } from '../platform/desktop/index.ts';
import { showError } from '../platform/error-box.ts';
import { isDiskFull, messageOf } from '../platform/failure.ts';
import { lockProject, type ProjectLock } from '../platform/project-lock.ts';
import { ensureSettings } from './first-settings.ts';
import type { RunningHost } from './open-window.ts';
import { ensureLocalPaths, type Paths } from './paths.ts';
import { isImageSimulation } from './simulation-modes.ts';
import { createStartupLog, type Log } from './startup-log.ts';
import { FIRST_COLORS } from './window-theme.ts';

/** Runs the program until its window is closed, and then ends the process. */
export async function runProgram(paths: Paths): Promise<void> {
  const log = createStartupLog(join(paths.root, 'runtime', 'logs'));
  logUnexpectedErrors(log);
  try {
    log(`starting ${process.pid}`);
    ensureLocalPaths(paths);
    log('local folders ready');
  } catch (error) {
    const reason = isDiskFull(error)
      ? DISK_FULL
      : `商品、设置和登录都保存在软件自己的文件夹里，但现在不能写入：${paths.root}\n请把整个文件夹移到桌面或“文档”中，再重新打开`;
    await showError(`${APP_TITLE} 无法启动`, reason);
    process.exit(1);
  }

  let host: RunningHost | undefined;
  let lock: ProjectLock | null = null;
  try {
    lock = await lockProject(paths.root, () => void host?.window.focus());
    if (!lock) {
      console.log(`${APP_TITLE} 已经打开，它的窗口已切换到前台`);
      process.exit(0);
    }
    await ensureSettings(paths);
    // Not before the lock: another start may still need the marker. If it can't be removed, the title goes on to show it.
    if (!isImageSimulation())
      await leaveSimulation(paths.root).catch(error => log(`test mode not left ${messageOf(error)}`));
    host = await openHost(paths, log);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, host.close);
    const { window, lastWork } = host;
    window.on('closed', () => {
      lock?.windowClosed(lastWork);
      const work = lastWork();
      if (work) console.log(work);
    });
    await host.ended;
    process.exit(0);
  } catch (error) {
    // The seller may close the window before it is ready.
    if (error instanceof WindowClosedError) process.exit(0);
    log(`start failed ${inspect(error)}`);
    await lock?.release();
    await showError(`${APP_TITLE} 无法启动`, messageOf(error));
    process.exit(1);
  }
}

/** The browser takes the longest time to start. So it is started before the rest of the program is loaded. */
export async function openHost(paths: Paths, log: Log): Promise<RunningHost> {
  const profile = join(paths.root, 'runtime', 'app-data', 'session');
  const desktop = openDesktop({
    profile,
    title: APP_TITLE,
    background: FIRST_COLORS.background,
    address: pageAddress(process.env.VENDARA_PAGE_URL, paths),
  });
  const { startHost } = await import('./open-window.ts');
  return startHost(desktop, paths, log);
}

/** The address of a developer's own server for the screens. It must be on this machine. A packaged program has none. */
export function pageAddress(
  address: string | undefined,
  { packaged }: Pick<Paths, 'packaged'>,
): string | undefined {
  if (packaged || !address || !URL.canParse(address)) return undefined;
  return isLoopback(new URL(address)) ? address : undefined;
}

/** An unexpected error doesn't end the program: the seller's other work continues. */
function logUnexpectedErrors(log: Log): void {
  process.on('uncaughtException', error => log(`uncaughtException ${error?.stack ?? error}`));
  process.on('unhandledRejection', reason => {
    const { stack, input, base, code } = (reason ?? {}) as Record<string, unknown>;
    log(`unhandledRejection ${stack ?? reason} details=${JSON.stringify({ input, base, code })}`);
  });
}
