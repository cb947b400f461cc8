import type { TaskExecutionStatus } from '../contract/tasks.ts';
import type { UpdateState } from '../contract/updates.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import type { Paths } from './paths.ts';
import { createPostUpdate } from './post-update.ts';
import type { Router } from './router/index.ts';
import type { Sidecar } from './sidecar/index.ts';
import { STEP_LIMIT } from './sop-api/time-limit.ts';
import type { Log } from './startup-log.ts';
import { type HostUpdates, setupUpdates } from './updates/index.ts';
import { type OpenWorkbench, openWorkbench } from './workbench.ts';

/** What the first page doesn't wait for: its code is read once the page stands. */
export interface Background {
  updates: HostUpdates;
  workbench: Promise<OpenWorkbench | undefined>;
  /** To be called after every load of the page. */
  pageLoaded(): Promise<void>;
  /** Takes in nothing more. */
  close(): void;
  /** The last thing before the program ends. */
  exit(): Promise<void>;
}

export interface BackgroundOptions {
  paths: Paths;
  version: string;
  desktop: Desktop;
  sidecar: Sidecar;
  invoke: Router['invoke'];
  log: Log;
  onUpdate(state: UpdateState): void;
}

export function openBackground(options: BackgroundOptions): Background {
  const { paths, version, desktop, sidecar, invoke, log, onUpdate } = options;
  let opened: OpenWorkbench | undefined;
  const updates = setupUpdates({
    paths,
    version,
    log,
    emit: onUpdate,
    // Whoever has sent an older request has given it up, unless it is a run: those are asked about.
    openWork: () => sidecar.openRequests(STEP_LIMIT) + (opened?.jobs.openWork() ?? 0),
    async publishing() {
      const statuses = (await sidecar.ask('tasks.status')) as TaskExecutionStatus[] | undefined;
      return statuses?.some(({ execution_live }) => execution_live) ?? false;
    },
    endSidecar: sidecar.end,
    wakeSidecar: () => void sidecar.invoke('system.ping').catch(() => {}),
    quit: () => void desktop.close(),
  });
  const workbench = openWorkbench({ paths, version, desktop, updates, invoke, log }).then(ready => {
    opened = ready;
    return ready;
  });
  // Whoever needs the workbench is told why there is none.
  workbench.catch(() => {});
  const postUpdate = createPostUpdate({ paths, version, sidecar: sidecar.command, invoke, log });

  return {
    updates,
    workbench,
    pageLoaded: postUpdate.ready,
    close() {
      updates.close();
      opened?.close();
    },
    async exit() {
      // The installer that has just begun writes where the cleanup works.
      if (!updates.installing()) await postUpdate.exit();
    },
  };
}
