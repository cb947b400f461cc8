import { join } from 'node:path';
import type { UpdateState, UpdatesDisabled } from '../../contract/updates.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { createUpdateClient } from '../../platform/update-client/index.ts';
import type { Paths } from '../paths.ts';
import { isMarketingTest } from '../simulation-modes.ts';
import type { Log } from '../startup-log.ts';
import { removeLastVersion } from './last-version.ts';
import { readUpdateSettings } from './settings.ts';
import { createUpdates } from './update-steps.ts';
import { type OpenWork, prepareUpdateInstall } from './wait-before-install.ts';

export { reconcileInstall } from './last-version.ts';
export { readUpdateSettings } from './settings.ts';

export interface UpdatesOptions extends OpenWork {
  paths: Paths;
  /** The running version. */
  version: string;
  log: Log;
  emit(state: UpdateState): void;
  /** Starts the sidecar when none runs. */
  wakeSidecar(): void;
  quit(): void;
}

export interface HostUpdates {
  invoke(type: string): Promise<UpdateState | UpdatesDisabled>;
  /** True from the moment an installation is prepared until the host quits or it has failed. */
  installing(): boolean;
  /** Ends the periodic check. */
  close(): void;
}

const FIRST_CHECK_DELAY_MS = 15_000;
const CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000;

const TEST_MODE: UpdatesDisabled = { status: 'disabled', message: '营销测试版不执行在线更新' };

export function setupUpdates(options: UpdatesOptions): HostUpdates {
  const { paths, version, log, emit, wakeSidecar, quit } = options;
  const { root, packaged } = paths;
  if (isMarketingTest(root)) return testMode;

  let installing = false;
  /** Begins nothing more while an installation is prepared. */
  let paused: { resume(): void } | undefined;
  let closed = false;
  const client = createUpdateClient({
    version,
    root,
    folder: join(root, 'runtime', 'downloads', 'updates'),
    source: () => readUpdateSettings(paths),
    log,
    quit,
  });
  // A commander task may wait for this installation. So the next start must report its version in any case.
  client.reports.on('downloaded', () => void removeLastVersion(root));
  const updates = createUpdates({ ...client, quitAndInstall }, prepare, emit, packaged);

  const timers = packaged
    ? [setTimeout(check, FIRST_CHECK_DELAY_MS), setInterval(check, CHECK_INTERVAL_MS)]
    : [];
  for (const timer of timers) timer.unref();

  return {
    invoke: updates.invoke,
    installing: () => installing,
    close() {
      closed = true;
      timers.forEach(clearTimeout);
    },
  };

  async function prepare(): Promise<void> {
    installing = true;
    paused = options.lasting.pauseAll();
    await undoOnFailure(async () => {
      await prepareUpdateInstall(options);
      if (closed) throw refuse('软件正在退出，更新没有安装');
    });
  }

  function quitAndInstall(): Promise<void> {
    return undoOnFailure(client.quitAndInstall);
  }

  /** Runs a step of the installation. If it fails, the program continues, and schedules need the sidecar again. */
  async function undoOnFailure(step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      installing = false;
      paused?.resume();
      paused = undefined;
      if (!closed) wakeSidecar();
      throw error;
    }
  }

  async function check(): Promise<void> {
    try {
      const { feedUrl } = await readUpdateSettings(paths);
      if (feedUrl) await updates.invoke('updates.check');
    } catch (error) {
      log(`update-check-failed ${messageOf(error)}`);
    }
  }
}

const testMode: HostUpdates = {
  async invoke(type) {
    if (type !== 'updates.status') throw refuse(TEST_MODE.message);
    return { ...TEST_MODE };
  },
  installing: () => false,
  close() {},
};
