import type { SidecarEvent } from '../../contract/events.ts';
import { isTooDeep } from '../../contract/payload.ts';

/** An answer that was given but came damaged: the work behind it may be done. */
const UNREADABLE = '助手服务的答复无法读取，结果未知，请核对后再继续';

/** The requests to one child, matched with its answers by their ids alone. */
export interface Exchange {
  /** `sent` is for what counts as sent at another moment than now. */
  request(type: string, payload: object, sent?: number): Promise<unknown>;
  /** How many of the requests that were sent after a moment are unanswered. */
  open(since: number): number;
  /** Takes a line of the child; false when it is no message at all. */
  receive(line: string): boolean;
  /** Fails whatever is still unanswered. */
  abandon(message: string): void;
}

type Reply = { request_id: string } & (
  | { ok: true; result: unknown }
  | { ok: false; error: string; code?: string }
);

export function createExchange(channel: {
  send(line: string): void;
  /** Takes every message that answers no request. */
  onEvent(event: SidecarEvent): void;
}): Exchange {
  const open = new Map<string, { request: PromiseWithResolvers<unknown>; sent: number }>();
  let lastId = 0;

  function settle(reply: Reply): void {
    const request = open.get(reply.request_id)?.request;
    open.delete(reply.request_id);
    if (reply.ok) request?.resolve(reply.result);
    else request?.reject(Object.assign(new Error(reply.error), { code: reply.code }));
  }

  return {
    request(type, payload, sent = Date.now()) {
      lastId += 1;
      const request_id = String(lastId);
      const line = JSON.stringify({ request_id, type, payload });
      const request = Promise.withResolvers<unknown>();
      open.set(request_id, { request, sent });
      channel.send(`${line}\n`);
      return request.promise;
    },
    open: since => [...open.values()].filter(({ sent }) => sent > since).length,
    receive(line) {
      let message: unknown;
      try {
        message = JSON.parse(line);
        // Whoever walks it would fail, here or on the page, and take the lines behind it along.
        if (isTooDeep(message)) throw new Error(UNREADABLE);
      } catch {
        const request_id = /"request_id"\s*:\s*"(\d+)"/.exec(line)?.[1];
        if (request_id) settle({ request_id, ok: false, error: UNREADABLE });
        return false;
      }
      if (typeof message !== 'object' || message === null || Array.isArray(message)) return true;
      if (Object.hasOwn(message, 'ok')) settle(message as Reply);
      else channel.onEvent(message as SidecarEvent);
      return true;
    },
    abandon(message) {
      for (const { request } of open.values()) request.reject(new Error(message));
      open.clear();
    },
  };
}
