import { DRAFT_GONE } from '../contract/recognized-messages.ts';
import { create as createSuites } from '../images/connector/index.ts';
import { create as createInstructions } from '../images/designer-briefs/sop-image-prompt/index.ts';
import { create as createSets } from '../images/oneclick/index.ts';
import { TEXT_CHANNEL } from '../images/providers/builtin-image-provider/channels.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import { messageOf, traceOf } from '../platform/failure.ts';
import { BlockedFileError, DamagedFileError } from '../platform/files.ts';
import { waitAtMost } from '../platform/wait.ts';
import { jobFolder, requestFolder } from '../workbench/preparation/files/job-files.ts';
import { forbiddenIn } from '../workbench/preparation/oneclick/forbidden-words.ts';
import type { Workbench } from './collaborators.ts';
import type { ImageServices } from './image-services.ts';
import { type LocalApi, startLocalApi } from './local-api/index.ts';
import type { Paths } from './paths.ts';
import type { HostReader } from './product-reader.ts';
import type { Router } from './router/index.ts';
import { createService } from './sop-api/index.ts';
import { confirmationDialogs } from './sop-workbench/confirmation-dialogs.ts';
import { openProductEntry } from './sop-workbench/product-entry.ts';
import type { Log } from './startup-log.ts';
import type { HostUpdates } from './updates/index.ts';

/** For the question whether the seller has deleted a product. */
const DRAFT_LIMIT_MS = 5_000;

export interface OpenWorkbench extends Workbench {
  close(): void;
}

interface Surroundings {
  paths: Paths;
  version: string;
  desktop: Desktop;
  updates: Pick<HostUpdates, 'installing'>;
  images: ImageServices;
  invoke: Router['invoke'];
  productReader: HostReader;
  log: Log;
}

/**
 * Opens the listing jobs, and the local API if it is switched on. It fails only when another program blocks a file, or
 * when the seller has to repair one. After any other error, which is in the log, the result is undefined.
 */
export async function openWorkbench(surroundings: Surroundings): Promise<OpenWorkbench | undefined> {
  try {
    return await startWorkbench(surroundings);
  } catch (error) {
    if (error instanceof BlockedFileError) throw error;
    surroundings.log(`workbench not started ${traceOf(error)}`);
    if (error instanceof DamagedFileError) throw error;
  }
}

async function startWorkbench(surroundings: Surroundings) {
  const { paths, version, desktop, updates, images, invoke, productReader, log } = surroundings;
  const { root } = paths;
  const { channels, builtin, state, provider, oneclickProvider: production, simulated } = images;
  const hasTextKey = () =>
    builtin.credential(TEXT_CHANNEL).then(
      () => true,
      () => false,
    );
  const isGone = async (id: string) => {
    const draft = async () => invoke('builder.get', { id: jobs.get(id).builder_id ?? '' });
    const gone = draft().then(
      () => false,
      error => messageOf(error) === DRAFT_GONE,
    );
    // Images that are being paid don't wait for an answer that never comes.
    return (await waitAtMost(DRAFT_LIMIT_MS, gone)) ?? false;
  };
  const oneclick = createSets({ root, state, production, channels, hasTextKey, forbiddenIn, isGone });
  const confirm = confirmationDialogs(desktop);
  const jobs = await createService({ root, version, invoke, confirm, channels, oneclick });
  let localApi: LocalApi | undefined;
  if (process.env.SOP_API_ENABLE === '1') {
    const authorized = () => !updates.installing();
    // Nothing waits for the local API. Other programs find it when it is ready, and the seller doesn't need it.
    startLocalApi({ root, authorized, route: jobs.answerProgram, invoke }).then(
      api => {
        localApi = api;
      },
      error => log(`local api not started ${traceOf(error)}`),
    );
  }
  const entry = openProductEntry({
    root,
    invoke,
    jobs,
    readReference: url => productReader.read(url, { reviews: true }),
  });
  const suites = createSuites({
    root,
    state,
    version,
    channels,
    provider,
    invoke,
    simulated,
    service: jobs,
    folderOf: (job, request) => requestFolder(root, job, request),
    // Without a set, or with a damaged one, there is nothing to say about it.
    hasOtherMainImages: job_id =>
      oneclick.status({ job_id }).then(
        ({ can_accept }) => can_accept === true,
        () => false,
      ),
    ask: desktop.ask,
    draw: desktop.draw,
    chooseFiles: desktop.chooseFiles,
    chooseSaveTarget: desktop.chooseSaveTarget,
  });
  const instructions = createInstructions({
    root,
    resources: paths.resources,
    readProduct: jobs.open,
    jobFolder: id => jobFolder(root, id),
    chooseFiles: desktop.chooseFiles,
    chooseSaveTarget: desktop.chooseSaveTarget,
  });
  // Nothing waits for it. Products say how far their images are, so they must not go on saying that somebody makes them.
  suites.recover().catch(error => log(`images not recovered ${traceOf(error)}`));
  oneclick.recover().catch(error => log(`one-click images not recovered ${traceOf(error)}`));
  return { jobs, images, suites, oneclick, instructions, entry, close: () => void localApi?.close() };
}
