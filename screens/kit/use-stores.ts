import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import { cachedCommandResult, cachedInvoke } from './cache.ts';
import { useAnswer } from './use-answer.ts';

/** The seller's stores, for pages on which they don't change. `UnreadStoresNotice` says why they couldn't be read. */
export function useStores() {
  const { content, ...reads } = useAnswer('stores', () => cachedInvoke('stores.list'));
  return {
    stores: content ?? cachedCommandResult('stores.list'),
    setupRequired: reads.failure?.includes(SETUP_REQUIRED_PHRASE) ?? false,
    ...reads,
  };
}
