import { useMemo } from 'react';
import { normalizeStoreCode, storeCode, storeLabel } from '../../contract/stores.ts';
import { useStores } from '../kit/use-stores.ts';

/** A record knows only the code of its store. Until the stores are read, the code stands alone. */
export function useStoreLabels(): (code: string) => string {
  const { stores } = useStores();
  return useMemo(() => {
    const labels = new Map(stores?.map(store => [storeCode(store), storeLabel(store)]));
    return code => labels.get(normalizeStoreCode(code)) ?? normalizeStoreCode(code);
  }, [stores]);
}
