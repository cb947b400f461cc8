import type { ChannelMessages, EventChannel } from '../../contract/events.ts';

// The types that the host and its page scripts share. Page scripts may import only this module of the folder: the
// others use types of Node, which a page doesn't have.

/** The argument of the bridge function: its connection to the host. The page itself can't reach it. */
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

/** With `known`, the page has asked the same before: the tag of the answer that it still has, or an empty text. */
export type PageMessage = [command: number, message: unknown, known?: string | null];

/**
 * The messages from the host to the page. A `done` without a result means undefined. `same` means the answer that the page
 * still has.
 */
export type HostMessage =
  | ['done', command: number, result?: unknown, tag?: string]
  | ['same', command: number]
  | ['failed', command: number, message: string]
  | ['event', EventChannel, ChannelMessages[EventChannel]];

export interface GuardSettings {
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
  /** The name of the new file. Undefined when the seller chooses a folder. */
  name?: string;
  notice?: string;
}

/** `open` is the folder to show next. Without it, the seller has chosen the shown folder. */
export interface FolderChoice {
  open?: string;
  name: string;
}
