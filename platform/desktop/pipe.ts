import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPEvents, CDPSession, ConnectionTransport } from 'puppeteer-core';

/** The browser's debugging pipe. The program uses it directly, because Puppeteer would make the start slower. */
export interface Pipe {
  /** The session of the browser itself. It answers as soon as the browser has started. */
  browser: Session;
  /** The session of a page, by the id that `Target.attachToTarget` has returned. */
  session(id: string): Session;
  /** Settles when the browser has ended. */
  closed: Promise<void>;
  /** The same pipe for Puppeteer, with separate sessions. */
  share(): Promise<ConnectionTransport>;
}

export interface Session {
  send: CDPSession['send'];
  on<E extends keyof CDPEvents>(event: E, listener: (details: CDPEvents[E]) => void): void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method: string;
  params: { sessionId: string };
  result?: unknown;
  error?: { message: string };
}

interface Command {
  sessionId: string | undefined;
  answer: PromiseWithResolvers<unknown>;
}

/** Puppeteer's command ids begin with 1. Ours must be different. */
const FIRST_COMMAND = 1_000_000_000;

/** In bytes. A foreign page could answer more than the program has memory for. */
const LONGEST_MESSAGE = 100_000_000;

/** A command was sent to a closed window. */
export class WindowClosedError extends Error {
  constructor() {
    super('软件窗口已关闭');
  }
}

export function openPipe(child: ChildProcess): Pipe {
  const [, , , input, output] = child.stdio as [null, null, null, Writable, Readable];
  const commands = new Map<number, Command>();
  const sessions = new Map<string | undefined, EventEmitter>();
  const closed = Promise.withResolvers<void>();
  let puppeteer: { sessionId: string; transport: ConnectionTransport } | undefined;
  let last = FIRST_COMMAND;

  function write(message: object): void {
    input.write(`${JSON.stringify(message)}\0`);
  }

  function session(sessionId?: string): Session {
    const events = new EventEmitter();
    sessions.set(sessionId, events);
    async function send(method: string, params?: unknown): Promise<unknown> {
      if (!sessions.has(sessionId)) throw new WindowClosedError();
      const id = ++last;
      const answer = Promise.withResolvers<unknown>();
      commands.set(id, { sessionId, answer });
      write({ id, method, params, sessionId });
      return answer.promise;
    }
    return { send: send as Session['send'], on: (event, listener) => void events.on(event, listener) };
  }

  function receive(text: string): void {
    const message: Message = JSON.parse(text);
    const { id = 0, sessionId, method, params, result, error } = message;
    const command = commands.get(id);
    const events = sessions.get(sessionId);
    if (command) {
      commands.delete(id);
      if (error) command.answer.reject(new Error(error.message));
      else command.answer.resolve(result);
    } else if (events) {
      if (method === 'Target.detachedFromTarget') endSession(params.sessionId);
      events.emit(method, params);
    } else if (puppeteer) {
      const own = sessionId === puppeteer.sessionId;
      puppeteer.transport.onmessage?.(own ? JSON.stringify({ ...message, sessionId: undefined }) : text);
    }
  }

  /**
   * Fails the open commands of an ended session: they get no answer any more. Without an id, all sessions have ended.
   */
  function endSession(sessionId?: string): void {
    if (sessionId === undefined) sessions.clear();
    else sessions.delete(sessionId);
    for (const [id, command] of commands) {
      if (sessionId !== undefined && command.sessionId !== sessionId) continue;
      commands.delete(id);
      command.answer.reject(new WindowClosedError());
    }
  }

  /** An answer that is too long fails its command. Of anything else that long, nobody hears. */
  function refuseLong(beginning: Buffer): void {
    const id = Number(/^\{"id":(\d+)/.exec(beginning.toString('latin1', 0, 100))?.[1]);
    commands.get(id)?.answer.reject(new Error('The answer is too long'));
    commands.delete(id);
  }

  let parts: Buffer[] = [];
  let length = 0;
  function add(part: Buffer): void {
    if (part.length === 0) return;
    length += part.length;
    if (length <= LONGEST_MESSAGE) parts.push(part);
    else parts.length = 1;
  }
  output.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      add(chunk.subarray(start, end));
      const message = Buffer.concat(parts);
      const isTooLong = length > LONGEST_MESSAGE;
      parts = [];
      length = 0;
      start = end + 1;
      if (isTooLong) refuseLong(message);
      else receive(message.toString());
    }
    add(chunk.subarray(start));
  });
  output.on('close', () => {
    endSession();
    closed.resolve();
    puppeteer?.transport.onclose?.();
  });
  // Writing fails while the browser ends. The commands fail with their sessions.
  input.on('error', () => {});

  const browser = session();
  return {
    browser,
    session,
    closed: closed.promise,
    async share() {
      const { sessionId } = await browser.send('Target.attachToBrowserTarget');
      const transport: ConnectionTransport = {
        send: text => write({ sessionId, ...JSON.parse(text) }),
        close: () => {},
      };
      puppeteer = { sessionId, transport };
      return transport;
    },
  };
}
