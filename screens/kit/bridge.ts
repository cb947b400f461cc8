import type { ListingApp } from '../../contract/bridge.ts';
import type { PageCommand, PayloadArguments, ResultOf } from '../../contract/commands/index.ts';

declare global {
  interface Window {
    listingApp: ListingApp;
  }
}

/**
 * Sends a command past the tracked actions: only for the window's looks, row thumbnails, login checks and error
 * reports. A refusal of the bridge arrives like any other failure.
 */
export async function invokeBridge<T extends PageCommand>(
  type: T,
  ...payload: PayloadArguments<T>
): Promise<ResultOf<T>> {
  return window.listingApp.invoke(type, ...payload);
}
