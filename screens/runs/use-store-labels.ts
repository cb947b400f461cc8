import { useMemo } from 'react';
import { normalizeStoreCode, storeCode, storeLabel } from '../../contract/stores.ts';
import { cachedCommandResult, cachedInvoke } from '../kit/cache.ts';
import { useAnswer } from '../kit/use-answer.ts';

/** A record knows only the code of its store. Until the stores are read, the code stands alone. */
export function useStoreLabels(): (code: string) => string {
  const { content } = useAnswer('stores', () => cachedInvoke('stores.list'));
  const stores = content ?? cachedCommandResult('stores.list');
  return useMemo(() => {
    const labels = new Map(stores?.map(store => [storeCode(store), storeLabel(store)]));
    return code => labels.get(normalizeStoreCode(code)) ?? normalizeStoreCode(code);
  }, [stores]);
}
