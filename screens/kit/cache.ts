import type { PayloadArguments, PayloadOf, ResultOf } from '../../contract/commands/index.ts';
import { invokeInBackground } from './command.ts';
import { READ_LIMIT } from './time-limit.ts';
import { onWindowEvent } from './window-events.ts';

/** For these commands, a page may show the last answer until the new one has come. */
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

/** The last answer to this command. Undefined when data has changed since. */
export function cachedCommandResult<T extends CacheableType>(
  type: T,
  payload?: PayloadOf<T>,
): ResultOf<T> | undefined {
  return kept.get(commandCacheKey(type, payload)) as ResultOf<T> | undefined;
}

/**
 * Sends the command again, and keeps the answer. It isn't kept when data has changed or a newer read has begun
 * meanwhile.
 */
export function cachedInvoke<T extends CacheableType>(type: T, payload?: PayloadOf<T>): Promise<ResultOf<T>> {
  const key = commandCacheKey(type, payload);
  const read = invokeInBackground(type, ...([payload ?? {}] as PayloadArguments<T>), READ_LIMIT).then(
    result => {
      if (newest.get(key) === read) kept.set(key, result);
      return result;
    },
  );
  newest.set(key, read);
  return read;
}
