/*
 * Connects the sidecar, the product reader, the sourcing, the router and the main window for one
 * run of the program. The modules need each other in a circle, so many references are small
 * functions that are followed only when a command or an event comes. Two promises hold back
 * callers that are too early: `opened` settles when the window has its display, and
 * `backgroundOpened` after the page has loaded and the background code is imported. Sidecar events
 * reach the page through `postEvent`, and page commands enter through the router. When the window
 * closes, `ended` takes everything down in a fixed order.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { APP_TITLE } from '../contract/app.ts';
import { PAGE_COMMANDS } from '../contract/commands/index.ts';
import type { SidecarEvent } from '../contract/events.ts';
import type { UpdateState } from '../contract/updates.ts';
import packageRecord from '../package.json' with { type: 'json' };
import type { Desktop, MainWindow } from '../platform/desktop/index.ts';
import { readMachineId } from '../platform/machine-id.ts';
import { pageScript } from '../platform/page-script.ts';
import type { Background } from './background.ts';
import { createDesktop } from './commander-desktop.ts';
import { openFeishuHelp } from './feishu-help.ts';
import { servePageFiles } from './page-files.ts';
import type { Paths } from './paths.ts';
import { openProductReader } from './product-reader.ts';
import { createRoundImages, type ImageLine } from './rounds/image-requests.ts';
import { create as createFaults, type RecoveryFaults } from './rounds/multi-link-recovery-faults.ts';
import type { SkuLine } from './rounds/proposed-sku-words.ts';
import { createRouter, type Router } from './router/index.ts';
import { createSidecar } from './sidecar/index.ts';
import { isImageSimulation, isMarketingTest } from './simulation-modes.ts';
import { openSourcing } from './sourcing.ts';
import type { Log } from './startup-log.ts';
import { attach, fitApprovedLayout, type WindowDisplay } from './window-display.ts';
import { apply, FIRST_COLORS } from './window-theme.ts';

export interface RunningHost {
  window: MainWindow;
  router: Router;
  /** Closes the window as the seller would. */
  close(): void;
  /** Settles when the window is closed and everything behind it has ended. */
  ended: Promise<void>;
  /** What the program still waits for once the window is closed, for a seller who wants to open it again. */
  lastWork(): string | undefined;
}

const IDENTITY_LIMIT_MS = 15_000;
const FIRST_PAINT_MS = 500;

/** Opens the window, and connects the modules of the host. */
export async function startHost(desktop: Desktop, paths: Paths, log: Log): Promise<RunningHost> {
  const { root, program, resources } = paths;
  const { version } = packageRecord;
  // Only the sidecar needs it. So when the system answers slowly, nothing else has to wait.
  const readIdentity = () => readMachineId(AbortSignal.timeout(IDENTITY_LIMIT_MS));
  // The reading begins here, long before the sidecar asks, so a slow answer may be ready by then.
  let machineId = readIdentity();
  // This only marks a rejection as handled. `machineId` still holds the failed promise, so the
  // sidecar's next question can see the failure and read again.
  machineId.catch(() => {});

  // Created with the first start of the sidecar. When this fails, the program goes on, and the next start tries again.
  let recoveryFaults: RecoveryFaults | undefined;
  // The sidecar, the image requests and the SKU previews share this one object, and whichever asks
  // first creates it.
  const recoveryAcceptance = () => {
    recoveryFaults ??= createFaults(root, process.argv.includes('--recovery-faults'));
    return recoveryFaults;
  };

  // The page may send commands before the window is ready.
  const opened = Promise.withResolvers<{ window: MainWindow; display: WindowDisplay }>();
  let window: MainWindow | undefined;
  // Returns true only when a window exists and is open. Before the window is there, the message is
  // dropped and the answer is false, because `undefined === false` is false.
  const postEvent = (message: SidecarEvent): boolean => {
    window?.post('sidecar:event', message);
    return window?.closed === false;
  };

  // The handlers name `roundImages`, `sendToRounds` and `carryOutStep`, which are declared further
  // down. They may run only after those lines, or they throw a ReferenceError.
  const sidecar = createSidecar({
    ...paths,
    machineId() {
      // An identity that was read is passed on unchanged. A failed one is read again with a new
      // time limit, so one slow answer does not spoil later starts of the sidecar.
      machineId = machineId.catch(readIdentity);
      return machineId;
    },
    recoveryFaults: () => recoveryAcceptance().enabled,
    log,
    post: postEvent,
    handlers: {
      'multi_link.image_request': (line: ImageLine) => roundImages.handleMultiLinkImage(line),
      'multi_link.sku_preview_request': async (line: SkuLine) => {
        const { handleMultiLinkSkuPreview } = await import('./rounds/proposed-sku-words.ts');
        return handleMultiLinkSkuPreview(line, { send: sendToRounds, faults: recoveryAcceptance, log });
      },
      'commander.desktop_action': message => carryOutStep(message),
    },
  });
  const sendToRounds = (payload: object) => sidecar.invoke('tasks.multi_link', payload);
  const roundImages = createRoundImages({
    // An image request that comes before the background is open waits here instead of failing.
    services: async () => (await backgroundOpened.promise).images,
    send: (action, content) => sendToRounds({ action, ...content }),
    faults: recoveryAcceptance,
  });
  const productReader = openProductReader({
    root,
    desktop,
    log,
    comeBack: async () => window?.focus(),
  });
  const sourcing = openSourcing({
    root,
    desktop,
    invokeSidecar: sidecar.invoke,
    post: postEvent,
    // `router` is created below and itself needs `sourcing`, so it is looked up at the time of the
    // call.
    invoke: (type, ...payload) => router.invoke(type, ...payload),
    comeBack: async () => window?.focus(),
  });
  let background: Background | undefined;
  const backgroundOpened = Promise.withResolvers<Background>();
  const router = createRouter({
    productReader,
    sourcing,
    root,
    resources,
    appInfo: { name: APP_TITLE, version, image_simulation: isImageSimulation() },
    invokeSidecar: sidecar.invoke,
    postEvent,
    startupLog: log,
    display: async command => (await opened.promise).display.command(command),
    async theme(name) {
      // This `window` hides the outer variable, which may still be undefined. The promised one is
      // there for certain.
      const { window, display } = await opened.promise;
      const applied = await apply(window, name);
      await display.announce();
      return applied;
    },
    openHelp: () => openFeishuHelp(desktop, paths),
    desktop,
    updates: {
      invoke: async type => (await backgroundOpened.promise).updates.invoke(type),
      // This must answer at once, so it does not wait for the background. Until that is open, the
      // answer is false.
      installing: () => background?.updates.installing() ?? false,
    },
    workbench: async () => (await backgroundOpened.promise).workbench(),
  });
  const { invoke, requestUI } = router;
  const carryOutStep = createDesktop({ invoke, requestUI, send: postEvent, version });
  window = await desktop.openMainWindow({
    title: APP_TITLE,
    fixedTitle: isMarketingTest(root) ? `${APP_TITLE} · 单店营销测试版` : undefined,
    width: 1360,
    height: 860,
    minWidth: 1080,
    minHeight: 680,
    background: FIRST_COLORS.background,
    serve: servePageFiles(join(program, 'dist-web'), root),
    bridge: await pageScript(new URL('./bridge-and-keyboard.page.ts', import.meta.url)),
    bridgeSettings: { allowed: PAGE_COMMANDS },
    onCommand: router.fromPage,
  });
  const display = attach(window, join(root, 'runtime', 'display-size.json'));
  fitApprovedLayout(window, display);
  // Resolved only after the layout is fitted, so waiting display and theme commands do not run
  // before it.
  opened.resolve({ window, display });
  const onUpdate = (state: UpdateState) => window?.post('updates:event', state);
  window.on('loaded', async () => {
    // While this code is loaded, no command is answered, and the first page needs answers before it shows anything.
    await pause(FIRST_PAINT_MS);
    // The seller may have closed the window during the pause. Then no background is opened, and
    // the shutdown below has less to end.
    if (window?.closed) return;
    const { openBackground } = await import('./background.ts');
    // If the page loads again, the same background stays and only `pageLoaded` runs once more.
    background ??= openBackground({
      paths,
      version,
      desktop,
      sidecar,
      invoke,
      productReader,
      sourcing,
      roundImages,
      log,
      onUpdate,
    });
    backgroundOpened.resolve(background);
    await background.pageLoaded();
  });

  const closed = Promise.withResolvers<void>();
  window.on('closed', closed.resolve);
  // The window may have closed before the listener was added. Resolving twice does no harm.
  if (window.closed) closed.resolve();
  return {
    window,
    router,
    close: () => void desktop.close(),
    ended: closed.promise.then(async () => {
      // The order matters: lasting work ends while the sidecar and the desktop still run, then
      // these two close together, and `exit` comes last. When a step rejects, the later ones are
      // skipped and `ended` rejects. Without a background, only the sidecar and the desktop are
      // closed.
      background?.close();
      await background?.lasting.close();
      await Promise.all([sidecar.close(), desktop.close()]);
      await background?.exit();
    }),
    lastWork: () => background?.lasting.notice(),
  };
}
