import { setTimeout as pause } from 'node:timers/promises';
import type { ChannelMessages, EventChannel } from '../../contract/events.ts';
import { dialogsOf } from './dialogs.ts';
import { openDocumentWindow, openWithSystem } from './documents.ts';
import { draw } from './drawing.ts';
import { openFirstWindow, showStart } from './first-window.ts';
import { openMainWindow } from './main-window.ts';
import type { Question } from './page-messages.ts';

export { findBrowser } from './browser.ts';
export { isLoopback, pageOf } from './main-window.ts';
export type { BridgeHost, Question } from './page-messages.ts';
export { WindowClosedError } from './pipe.ts';

const FAREWELL_MS = 500;

/** Starts the browser at once, whose first window the main one becomes. The host goes on with its own start. */
export function openDesktop(options: DesktopOptions): Desktop {
  const first = openFirstWindow(options.profile, options.address);
  let pageIsReady = false;
  const waiting = first.then(window => (pageIsReady ? undefined : showStart(window, options)));
  // Whatever needs the window tells why there is none.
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
      // The browser ends without telling its pages. What they still have to put away takes a moment.
      const told = window.session.send('Runtime.evaluate', {
        expression: `dispatchEvent(new Event('pagehide')); 0`,
      });
      await Promise.race([told.catch(() => {}), pause(FAREWELL_MS)]);
      await window.end();
    },
  };
}

/**
 * The desktop under the program. There is no framework beneath it: windows are those of the installed
 * browser, driven over its debugging pipe, and every answer comes back as plain data.
 */
export interface Desktop {
  openMainWindow(options: MainWindowOptions): Promise<MainWindow>;
  /** A window of its own that shows one local file and goes nowhere else. */
  openDocumentWindow(document: DocumentWindow): Promise<void>;
  /**
   * Hands a file to the program that the system opens it with. Rejects when there is none, and may settle only when
   * that program has ended.
   */
  openWithSystem(path: string): Promise<void>;
  /** The chosen paths, or null when the dialog was cancelled. */
  chooseFiles(options: ChooseFilesOptions): Promise<string[] | null>;
  chooseFolder(options: { title: string }): Promise<string | null>;
  chooseSaveTarget(options: SaveTargetOptions): Promise<string | null>;
  /** The index of the button that was chosen. The first button is the default; closing the box chooses it. */
  ask(options: Question): Promise<number>;
  /** Runs a drawing on a hidden page and returns its picture as a PNG data URL. */
  draw(drawing: Drawing): Promise<string>;
  /** Closes every window and ends the browser. */
  close(): Promise<void>;
}

export interface DesktopOptions {
  /** The folder of the browser's own files. */
  profile: string;
  /** What the window shows until the program has a page for it. */
  title: string;
  background: string;
  /** Where the page lives, unless that is the window's own made-up origin: a developer's server on loopback. */
  address?: string;
}

export interface DocumentWindow {
  title: string;
  /** Of a PDF file. */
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
  /** Of the picture, and of the page that it is drawn on. */
  width: number;
  height: number;
  /** Source text of a function of one JSON argument that answers with a PNG data URL, or a promise of one. */
  script: string;
  argument: unknown;
  /** Milliseconds until the drawing is given up; 15 s unless said otherwise. */
  timeout?: number;
}

/** What the window's own origin answers for a path. */
export interface Served {
  status: number;
  contentType: string;
  body: Uint8Array;
  /** What a page may load and run that needs something else than the main one. */
  policy?: string;
}

export interface MainWindowOptions {
  title: string;
  /** The title that stays, whatever the page says. */
  fixedTitle?: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  background: string;
  /** Answers every request to the window's own origin. */
  serve(path: string): Promise<Served>;
  /** Source text of a function that runs in the window before the page; see `BridgeHost` for its argument. */
  bridge: string;
  /** Goes to the bridge function as `settings`. */
  bridgeSettings: unknown;
  /** Answers what the page's main frame sends. A rejection reaches the page as an error with the same message. */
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
  /** Sends a message to the page; dropped when the window is closed. */
  post<C extends EventChannel>(channel: C, message: ChannelMessages[C]): void;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): void;
  /** Restores the window if it is minimised and brings it to the front. */
  focus(): Promise<void>;
  /** 1 shows the page at its own size. */
  setZoomFactor(factor: number): Promise<void>;
  zoomFactor(): Promise<number>;
  /** The colour behind the page and of the title bar, and that of the title bar's symbols. */
  setFrameColors(colors: { background: string; symbols: string }): Promise<void>;
}
