import type { ChannelMessages, EventChannel } from '../../contract/events.ts';

// What the host and its page scripts tell each other. Scripts import nothing else from here: with the other modules
// would come types that no page has.

/** The bridge function's argument: its way to the host, which the page itself never sees. */
export interface BridgeHost<Settings> {
  settings: Settings;
  send(message: unknown): Promise<unknown>;
  receive<C extends EventChannel>(listener: (channel: C, message: ChannelMessages[C]) => void): void;
}

export interface LinkSettings<Settings> {
  origin: string;
  pieceLength: number;
  bridgeSettings: Settings;
}

/** What the page gets to hear. An answer without a value is undefined. */
export type HostMessage =
  | ['done', command: number, result?: unknown]
  | ['failed', command: number, message: string]
  | ['event', EventChannel, ChannelMessages[EventChannel]];

export interface FrameSettings {
  address: string;
  title: string;
  titleStays: boolean;
}

export interface Question {
  title: string;
  message: string;
  detail?: string;
  buttons: readonly [string, ...string[]];
}

export interface FolderView {
  title: string;
  folder: string;
  parent: string;
  folders: string[];
  /** What the file will be called; none where a folder is chosen. */
  name?: string;
  notice?: string;
}

/** The folder to go to, or none when the one that is shown was chosen. */
export interface FolderChoice {
  open?: string;
  name: string;
}
