import type { Invoke } from './commands/index.ts';

/** What the seller pays when a language model works. The program with the sample stores has none. */
export function modelPrice(hasSampleStores = false): string {
  return hasSampleStores ? '现在不收费' : '使用收费模型时，按用量计费';
}

/** The same for a question of the host. */
export async function modelPriceNow(invoke: Invoke): Promise<string> {
  const answer = await invoke('stores.samples').catch(() => undefined);
  return modelPrice(answer?.samples);
}
