import type { SidecarEvent } from '../../contract/events.ts';
import { isTooDeep } from '../../contract/payload.ts';

/** For a damaged answer: the command may have been carried out. */
const UNREADABLE = '收到的答复无法读取，结果未知。请先核对，再继续';

/** The open requests to one sidecar process. Its answers are matched with them by their ids. */
export interface Requests {
  /** `sentAt` is the time from which `countOpen` counts the request. */
  send(type: string, payload: object, sentAt?: number): Promise<unknown>;
  /** How many of the requests that were sent after this time have no answer yet. */
  countOpen(since: number): number;
  /** Takes a line from the sidecar. False when it is no message. */
  receive(line: string): boolean;
  /** Fails all open requests. */
  failAll(message: string): void;
}

type Reply = { request_id: string } & (
  | { ok: true; result: unknown }
  | { ok: false; error: string; code?: string }
);

export function createRequests(connection: {
  write(line: string): void;
  /** Takes every message that answers no request. */
  onEvent(event: SidecarEvent): void;
}): Requests {
  const open = new Map<string, { answer: PromiseWithResolvers<unknown>; sentAt: number }>();
  let lastId = 0;

  function finish(reply: Reply): void {
    const answer = open.get(reply.request_id)?.answer;
    open.delete(reply.request_id);
    if (reply.ok) answer?.resolve(reply.result);
    else answer?.reject(Object.assign(new Error(reply.error), { code: reply.code }));
  }

  return {
    send(type, payload, sentAt = Date.now()) {
      lastId += 1;
      const request_id = String(lastId);
      const line = JSON.stringify({ request_id, type, payload });
      const answer = Promise.withResolvers<unknown>();
      open.set(request_id, { answer, sentAt });
      connection.write(line);
      return answer.promise;
    },
    countOpen: since => [...open.values()].filter(({ sentAt }) => sentAt > since).length,
    receive(line) {
      let message: unknown;
      try {
        message = JSON.parse(line);
        // Later code, here or on the page, would fail on such a value, and the following lines would be lost.
        if (isTooDeep(message)) throw new Error(UNREADABLE);
      } catch {
        const request_id = /"request_id"\s*:\s*"(\d+)"/.exec(line)?.[1];
        if (request_id) finish({ request_id, ok: false, error: UNREADABLE });
        return false;
      }
      if (typeof message !== 'object' || message === null || Array.isArray(message)) return true;
      if (Object.hasOwn(message, 'ok')) finish(message as Reply);
      else connection.onEvent(message as SidecarEvent);
      return true;
    },
    failAll(message) {
      for (const { answer } of open.values()) answer.reject(new Error(message));
      open.clear();
    },
  };
}
