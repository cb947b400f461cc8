import type { CommandType, PageCommand, PayloadArguments, ResultOf } from './commands/index.ts';
import type { ChannelMessages } from './events.ts';

/** The page's only connection to the host: `window.listingApp`. */
export interface ListingApp {
  /**
   * Throws at once, before anything is sent, when the page may not send this type. A page that asks the same again gets the
   * same object as long as the answer hasn't changed, so nobody may change it.
   */
  invoke<T extends PageCommand>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  onEvent(callback: (message: ChannelMessages['sidecar:event']) => void): () => void;
  onUpdate(callback: (message: ChannelMessages['updates:event']) => void): () => void;
  onDisplay(callback: (message: ChannelMessages['window:display']) => void): () => void;
}

/** What the bridge sends to the host. */
export interface BridgeCommand {
  type: CommandType;
  payload: object;
}
