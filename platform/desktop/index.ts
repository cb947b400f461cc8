import type { ChannelMessages, EventChannel } from '../../contract/events.ts';
import { waitAtMost } from '../wait.ts';
import { dialogsOf } from './dialogs.ts';
import { openDocumentWindow, openWithSystem } from './documents.ts';
import { draw } from './drawing.ts';
import { openFirstWindow, showEmptyPage } from './first-window.ts';
import { openMainWindow } from './main-window.ts';
import type { Question } from './page-messages.ts';

export { findBrowser } from './find-browser.ts';
export { isLoopback, pageOf } from './main-window.ts';
export type { Question } from './page-messages.ts';
export { WindowClosedError } from './pipe.ts';

const PAGE_CLOSE_LIMIT_MS = 500;

/** Starts the browser at once, while the host continues with its own start. */
export function openDesktop(options: DesktopOptions): Desktop {
  const first = openFirstWindow(options.profile, options.address);
  let pageIsReady = false;
  const waiting = first.then(window => (pageIsReady ? undefined : showEmptyPage(window, options)));
  // The functions below report the error when they need the window.
  waiting.catch(() => {});

  return {
    async openMainWindow(options) {
      pageIsReady = true;
      await waiting;
      return openMainWindow(await first, options);
    },
    openDocumentWindow: async document => openDocumentWindow(await first, document),
    openWithSystem,
    ...dialogsOf(first),
    draw: async drawing => draw(await first, drawing),
    async close() {
      const window = await first.catch(() => undefined);
      if (!window) return;
      // The browser ends without an event for its pages. They need a moment to save their last changes.
      const pageSaved = window.session.send('Runtime.evaluate', {
        expression: `dispatchEvent(new Event('pagehide')); 0`,
      });
      await waitAtMost(PAGE_CLOSE_LIMIT_MS, pageSaved).catch(() => {});
      await window.end();
    },
  };
}

/**
 * Windows, dialogs and drawings for the program. There is no desktop framework: the windows belong to the installed
 * browser, which the program controls over its debugging pipe.
 */
export interface Desktop {
  openMainWindow(options: MainWindowOptions): Promise<MainWindow>;
  /** Opens a window that shows one local file and can load nothing else. */
  openDocumentWindow(document: DocumentWindow): Promise<void>;
  /**
   * Opens a file with the system's program for it. Rejects when there is none. It may settle only when that program has
   * ended.
   */
  openWithSystem(path: string): Promise<void>;
  /** The chosen paths, or null when the dialog was cancelled. */
  chooseFiles(options: ChooseFilesOptions): Promise<string[] | null>;
  chooseFolder(options: { title: string }): Promise<string | null>;
  chooseSaveTarget(options: SaveTargetOptions): Promise<string | null>;
  /** The index of the chosen button. When the seller closes the window, it is the first button. */
  ask(options: Question): Promise<number>;
  /** Runs a drawing on a hidden page. Fails with a `DrawingError` when the page says why it can't draw. */
  draw(drawing: Drawing): Promise<Drawn>;
  /** Closes every window and ends the browser. */
  close(): Promise<void>;
}

export interface DesktopOptions {
  /** The folder for the browser's files. */
  profile: string;
  /** The title and the colour of the window until the program's page is ready. */
  title: string;
  background: string;
  /** The address of a developer's server for the page. Without it, the program serves the page itself. */
  address?: string;
}

export interface DocumentWindow {
  title: string;
  /** The path of a PDF file. */
  path: string;
  width: number;
  height: number;
}

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: readonly string[];
}

export interface ChooseFilesOptions {
  title: string;
  filters?: readonly FileFilter[];
  multiple?: boolean;
}

export interface SaveTargetOptions {
  title: string;
  suggestedName: string;
  filters?: readonly FileFilter[];
}

export interface Drawing {
  /** The size of the picture, and of the page on which it is drawn. */
  width: number;
  height: number;
  /**
   * The source text of a function. It takes `argument` and returns `picture`, a PNG data URL, and with it whatever it has
   * measured, or a promise of these. It gets its pictures as data in the argument, never as an address.
   */
  script: string;
  argument: unknown;
  /** The time after which the drawing fails. The default is 15 seconds. */
  timeoutMs?: number;
}

export interface Drawn {
  /** A PNG. */
  picture: Buffer;
  /** All else that the page has returned. */
  measures: Record<string, unknown>;
}

/** The answer to a request of the page. */
export interface Served {
  status: number;
  contentType: string;
  body: Uint8Array;
  /** The content security policy, when the page needs another one than the main page. */
  policy?: string;
}

export interface MainWindowOptions {
  title: string;
  /** A title that the page can't change. */
  fixedTitle?: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  background: string;
  /** Answers every request to the page's own origin. */
  serve(path: string): Promise<Served>;
  /** The source text of a function that runs before the page's scripts. Its argument is a `BridgeHost`. */
  bridge: string;
  /** The `settings` for the bridge function. */
  bridgeSettings: unknown;
  /** Answers the messages of the page's main frame. A rejection becomes an error with the same message in the page. */
  onCommand(message: unknown): Promise<unknown>;
}

export interface WindowEvents {
  /** The page has finished loading, the first time and after every reload. */
  loaded: () => void;
  /** The window's size has changed, or the page's zoom. */
  resized: () => void;
  closed: () => void;
}

export interface MainWindow {
  readonly closed: boolean;
  /** Sends a message to the page. After the window is closed, it does nothing. */
  post<C extends EventChannel>(channel: C, message: ChannelMessages[C]): void;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): void;
  /** Brings the window to the front, also when it is minimised. */
  focus(): Promise<void>;
  /** 1 is the normal size. */
  setZoomFactor(factor: number): Promise<void>;
  zoomFactor(): Promise<number>;
  /**
   * `background` is the colour of the title bar and of the page's background, `symbols` that of the title bar's
   * symbols.
   */
  setFrameColors(colors: { background: string; symbols: string }): Promise<void>;
}
