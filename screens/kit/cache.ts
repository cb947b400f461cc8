import type { PayloadArguments, PayloadOf, ResultOf } from '../../contract/commands/index.ts';
import { invokeCommand } from './command.ts';
import { onWindowEvent } from './window-events.ts';

/** Reads whose last answer a page may show at once while it asks anew. */
export type CacheableType =
  | 'settings.get'
  | 'stores.list'
  | 'materials.list'
  | 'marketing.catalog'
  | 'agent.sessions.list'
  | 'template.check';

const kept = new Map<string, unknown>();
const open = new Map<string, Promise<unknown>>();

onWindowEvent('app-data-changed', clearCommandCache);
onWindowEvent('feishu-settings-changed', clearCommandCache);

export function clearCommandCache(): void {
  kept.clear();
  open.clear();
}

export function commandCacheKey(type: string, payload: object = {}): string {
  return `${type}|${JSON.stringify(payload)}`;
}

/** What the last such read answered, until data changed. */
export function cachedCommandResult<T extends CacheableType>(
  type: T,
  payload?: PayloadOf<T>,
): ResultOf<T> | undefined {
  return kept.get(commandCacheKey(type, payload)) as ResultOf<T> | undefined;
}

/** Reads anew and keeps the answer. It joins such a read that is under way, unless a refresh is asked for. */
export function cachedInvoke<T extends CacheableType>(
  type: T,
  payload?: PayloadOf<T>,
  refresh = false,
): Promise<ResultOf<T>> {
  const key = commandCacheKey(type, payload);
  const running = open.get(key);
  if (running && !refresh) return running as Promise<ResultOf<T>>;

  // An answer counts only while its read is the latest one: not after a clear, nor after a refresh.
  const read = invokeCommand(type, ...([payload ?? {}] as PayloadArguments<T>))
    .then(result => {
      if (open.get(key) === read) kept.set(key, result);
      return result;
    })
    .finally(() => {
      if (open.get(key) === read) open.delete(key);
    });
  open.set(key, read);
  return read;
}
