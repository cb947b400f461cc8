/*
 * Turns a message to the page into a promise. `ask` posts the request and keeps its promise in
 * `open` under the token; `settle` finds it there by the same token. Whichever comes first, the
 * answer or the time limit, removes the entry, so a second or late answer is refused.
 */
import type { CommanderUiRequest } from '../../contract/commander.ts';
import type { PayloadOf } from '../../contract/commands/index.ts';
import type { SidecarEvent } from '../../contract/events.ts';
import { refuse } from '../../platform/refusal.ts';

const ANSWER_LIMIT_MS = 30 * 60_000;

interface OpenRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

export interface ScreenRequests {
  /** Lets the page carry out a step of the task commander, and waits for its answer. */
  ask(request: CommanderUiRequest): Promise<unknown>;
  /** Takes the page's answer. */
  settle(answer: PayloadOf<'commander.ui_result'>): { received: true };
}

export function createScreenRequests(postEvent: (message: SidecarEvent) => boolean): ScreenRequests {
  const open = new Map<unknown, OpenRequest>();
  return { ask, settle };

  async function ask(request: CommanderUiRequest): Promise<unknown> {
    // Comes before the timer and the entry, so a request that couldn't be posted leaves neither
    // behind.
    if (!postEvent({ ...request })) throw refuse('软件窗口不可用');
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const timer = setTimeout(() => {
      open.delete(request.token);
      reject(refuse('等待人工输入超时'));
    }, ANSWER_LIMIT_MS);
    // The wait alone doesn't keep the process running.
    timer.unref();
    open.set(request.token, { resolve, reject, timer });
    return promise;
  }

  function settle({ token, result, error }: PayloadOf<'commander.ui_result'>): { received: true } {
    const request = open.get(token);
    if (!request) throw refuse('界面回执已失效');
    clearTimeout(request.timer);
    open.delete(token);
    // An empty `error` counts as none, and the request resolves with `result`.
    if (error) request.reject(new Error(String(error)));
    else request.resolve(result);
    return { received: true };
  }
}
