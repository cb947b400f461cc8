import type { TaskExecutionStatus } from '../contract/tasks.ts';
import type { UpdateState } from '../contract/updates.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import { traceOf } from '../platform/failure.ts';
import { BlockedFileError } from '../platform/files.ts';
import { type ImageServices, openImageServices } from './image-services.ts';
import { type AllLastingWork, allLastingWork, type LastingWork } from './lasting-work.ts';
import type { Paths } from './paths.ts';
import type { HostReader } from './product-reader.ts';
import type { Router } from './router/index.ts';
import type { Sidecar } from './sidecar/index.ts';
import { isImageSimulation } from './simulation-modes.ts';
import { STEP_LIMIT_MS } from './sop-api/time-limit.ts';
import type { HostSourcing } from './sourcing.ts';
import type { Log } from './startup-log.ts';
import { type HostUpdates, setupUpdates } from './updates/index.ts';
import { createPostUpdate } from './updates/post-update.ts';
import { type OpenWorkbench, openWorkbench } from './workbench.ts';

/** The parts of the program that the first page doesn't need. Their code is loaded after the page is shown. */
export interface Background {
  updates: HostUpdates;
  lasting: AllLastingWork;
  images: ImageServices;
  /** Settles when the last attempt to open the workbench has ended. */
  workbench(): Promise<OpenWorkbench | undefined>;
  /** Must be called after every load of the page. */
  pageLoaded(): Promise<void>;
  /** Stops all checks for updates and all requests of other programs. */
  close(): void;
  /** The last work before the program ends. */
  exit(): Promise<void>;
}

export interface BackgroundOptions {
  paths: Paths;
  version: string;
  desktop: Desktop;
  sidecar: Sidecar;
  invoke: Router['invoke'];
  productReader: HostReader;
  sourcing: HostSourcing;
  roundImages: LastingWork;
  log: Log;
  onUpdate(state: UpdateState): void;
}

/** How long to wait after the file with the listing jobs was blocked. */
const NEXT_ATTEMPT_MS = 2_000;

export function openBackground(options: BackgroundOptions): Background {
  const { paths, version, desktop, sidecar, invoke, productReader, sourcing, roundImages, log, onUpdate } =
    options;
  const images = openImageServices({ ...paths, simulated: isImageSimulation(), invoke, log });
  let opened: OpenWorkbench | undefined;
  const lasting = allLastingWork(() => ({ ...(opened ?? { images }), productReader, sourcing, roundImages }));
  const updates = setupUpdates({
    paths,
    version,
    log,
    emit: onUpdate,
    // Requests and steps of jobs end with the window, and jobs note how far they came. So only an update waits for them.
    // Nobody waits for the answer to an older request, except for a run. `publishing` asks about runs.
    openWork: () => sidecar.openRequests(STEP_LIMIT_MS) + (opened?.jobs.openWork() ?? 0),
    lasting,
    async publishing() {
      const statuses = (await sidecar.ask('tasks.status')) as TaskExecutionStatus[] | undefined;
      return statuses?.some(({ execution_live }) => execution_live) ?? false;
    },
    endSidecar: sidecar.end,
    wakeSidecar: () => void sidecar.invoke('system.ping').catch(() => {}),
    quit: () => void desktop.close(),
  });
  let workbench: Promise<OpenWorkbench | undefined>;
  let blocked = false;
  openJobs();
  const postUpdate = createPostUpdate({ paths, version, sidecar: sidecar.command, invoke, log });

  return {
    updates,
    lasting,
    images,
    workbench: () => workbench,
    pageLoaded: postUpdate.ready,
    close() {
      updates.close();
      opened?.close();
    },
    async exit() {
      await opened?.jobs.close();
      // An installer that has just started writes to the same files as the cleanup.
      if (!updates.installing()) await postUpdate.exit();
    },
  };

  /** When another program blocks the file with the jobs, it is tried again until the file is free. */
  function openJobs(): void {
    workbench = openWorkbench({ paths, version, desktop, updates, images, invoke, productReader, log }).then(
      ready => {
        opened = ready;
        return ready;
      },
    );
    // Commands that need the workbench get this error, too.
    workbench.catch(error => {
      if (!(error instanceof BlockedFileError)) return;
      // The same reason again every few seconds would only fill the log.
      if (!blocked) log(`workbench waits ${traceOf(error)}`);
      blocked = true;
      setTimeout(openJobs, NEXT_ATTEMPT_MS).unref();
    });
  }
}
