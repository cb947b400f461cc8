import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SidecarEvent } from '../contract/events.ts';
import type { Desktop, Question } from '../platform/desktop/index.ts';
import { openImageServices } from './image-services.ts';
import { ensureLocalPaths } from './paths.ts';
import { createRouter } from './router/index.ts';
import { createSidecar } from './sidecar/index.ts';
import { isImageSimulation } from './simulation-modes.ts';
import { openSourcing } from './sourcing.ts';
import { standInHost } from './test-host.ts';
import { openWorkbench } from './workbench.ts';

/**
 * The folder above this one, without its last separator: `/work/app/` becomes `/work/app`.
 */
const PROGRAM = fileURLToPath(new URL('..', import.meta.url)).replace(/[\\/]$/, '');

interface Seller {
  /** The index of the button that the seller chooses. */
  answer?(question: Question): Promise<number>;
  /** The files that the seller chooses. */
  chooseFiles?: Desktop['chooseFiles'];
  /** Takes the place of the clock. */
  wait?(ms: number): Promise<void>;
  now?(): number;
}

/** The host with its sidecar, and with nobody's window. */
export function openWindowless(
  root: string,
  { answer = async () => 0, chooseFiles = async () => null, ...clock }: Seller = {},
) {
  // The test's data live under `root`, while code and resources come from the program's own
  // folder.
  const paths = { root, program: PROGRAM, resources: join(PROGRAM, 'resources'), packaged: false };
  ensureLocalPaths(paths);
  const events: SidecarEvent[] = [];
  const post = (event: SidecarEvent) => events.push(event) > 0;
  const log = () => {};
  // Only these two members exist. The cast hides that from the compiler, so any other desktop call
  // fails at run time.
  const desktop = { ask: answer, chooseFiles } as Desktop;
  const sidecar = createSidecar({
    ...paths,
    machineId: () => 'test',
    recoveryFaults: () => false,
    log,
    post,
    handlers: {
      'multi_link.image_request': async () => {},
      'multi_link.sku_preview_request': async () => {},
      'commander.desktop_action': async () => {},
    },
  });
  // `clock` holds `wait` and `now` only if the test gave them.
  const sourcing = openSourcing({
    ...clock,
    root,
    desktop,
    post,
    invokeSidecar: sidecar.invoke,
    // `router` is declared further down, so it must be read inside the function. Passing
    // `router.invoke` directly would throw here, because the constant isn't initialized yet.
    invoke: (type, ...payload) => router.invoke(type, ...payload),
    comeBack: async () => {},
  });
  const { host } = standInHost({
    root,
    sourcing,
    desktop,
    invokeSidecar: sidecar.invoke,
    // Deferred for the same reason: the workbench needs `invoke` from the router, and the router
    // needs this host first.
    workbench: () => workbench,
  });
  const router = createRouter(host);
  const { invoke } = router;
  const { productReader, updates } = host;
  const images = openImageServices({ ...paths, simulated: isImageSimulation(), invoke, log });
  const workbench = openWorkbench({
    paths,
    desktop,
    updates,
    images,
    invoke,
    productReader,
    log: console.error,
    version: '1.0.0',
  });
  return {
    invoke,
    events,
    sourcing,
    // Sourcing and the workbench can still send work to the sidecar, so it is closed last. The
    // workbench is awaited even if no test used it, since it began to open above.
    async close() {
      await sourcing.close();
      const opened = await workbench;
      opened?.close();
      await opened?.jobs.close();
      await sidecar.close();
    },
  };
}
