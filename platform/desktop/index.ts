import type { ChannelMessages, EventChannel } from '../../contract/events.ts';

/**
 * The desktop under the program. There is no framework beneath it: windows are those of the installed
 * browser, driven over its debugging pipe, and every answer comes back as plain data.
 */
export interface Desktop {
  openMainWindow(options: MainWindowOptions): Promise<MainWindow>;
  /** A window of its own that shows one local file and goes nowhere else. */
  openDocumentWindow(options: { title: string; path: string; width: number; height: number }): Promise<void>;
  /** Hands a file to the program that the system opens it with. Rejects when there is none. */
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

export interface Question {
  title: string;
  message: string;
  detail?: string;
  buttons: readonly [string, ...string[]];
}

export interface Drawing {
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
  /** Where the page lives: the window's own made-up origin, or a developer's server on loopback. */
  address: string;
  /** Answers every request to the window's own origin. */
  serve(path: string): Promise<Served>;
  /** Source text of a function that runs in the window before the page; see `BridgeHost` for its argument. */
  bridge: string;
  /** Goes to the bridge function as `settings`. */
  bridgeSettings: unknown;
  /** Answers what the page's main frame sends. A rejection reaches the page as an error with the same message. */
  onCommand(message: unknown): Promise<unknown>;
}

/** The bridge function's argument: its way to the host, which the page itself never sees. */
export interface BridgeHost<Settings> {
  settings: Settings;
  send(message: unknown): Promise<unknown>;
  receive<C extends EventChannel>(listener: (channel: C, message: ChannelMessages[C]) => void): void;
}

export interface WindowEvents {
  /** The page has finished loading, the first time and after every reload. */
  loaded: () => void;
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
