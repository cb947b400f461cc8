import type { ListingApp } from '../../contract/bridge.ts';
import type { PageCommand, PayloadArguments, ResultOf } from '../../contract/commands/index.ts';

declare global {
  interface Window {
    listingApp: ListingApp;
  }
}

/**
 * The way out for the kit itself. Pages send their commands with what `command.ts` offers. A refusal of the bridge
 * arrives like any other failure.
 */
export async function invokeBridge<T extends PageCommand>(
  type: T,
  ...payload: PayloadArguments<T>
): Promise<ResultOf<T>> {
  return window.listingApp.invoke(type, ...payload);
}
