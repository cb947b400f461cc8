import type { ListingApp } from '../../contract/bridge.ts';
import type { PageCommand, PayloadArguments, ResultOf } from '../../contract/commands/index.ts';

declare global {
  interface Window {
    listingApp: ListingApp;
  }
}

/**
 * Sends a command directly. Only the kit uses this: pages use the functions of `command.ts`. When the bridge refuses
 * the command, the promise is rejected.
 */
export async function invokeBridge<T extends PageCommand>(
  type: T,
  ...payload: PayloadArguments<T>
): Promise<ResultOf<T>> {
  return window.listingApp.invoke(type, ...payload);
}
