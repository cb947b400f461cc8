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
/** The newest read under each key. */
const newest = new Map<string, Promise<unknown>>();

onWindowEvent('app-data-changed', clearCommandCache);
onWindowEvent('feishu-settings-changed', clearCommandCache);

export function clearCommandCache(): void {
  kept.clear();
  newest.clear();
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

/** Reads anew and keeps the answer, unless data has changed or was asked for again before it came. */
export function cachedInvoke<T extends CacheableType>(type: T, payload?: PayloadOf<T>): Promise<ResultOf<T>> {
  const key = commandCacheKey(type, payload);
  const read = invokeCommand(type, ...([payload ?? {}] as PayloadArguments<T>)).then(result => {
    if (newest.get(key) === read) kept.set(key, result);
    return result;
  });
  newest.set(key, read);
  return read;
}
