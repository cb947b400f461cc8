import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { isLoopback } from '../desktop/index.ts';
import { messageOf } from '../failure.ts';
import type { System } from '../system.ts';
import { userProxy } from './proxy.ts';

export interface Connection {
  /** The bytes at an address as they arrive. */
  read(address: URL): AsyncIterable<Buffer>;
  /** The text at an address, unless it is longer than `limit` bytes. */
  readText(address: URL, limit: number): Promise<string>;
  /** From now on without the user's proxy. */
  useDirect(): void;
}

const STANDSTILL_MS = 30_000;
const MOST_REDIRECTS = 5;

export function openConnection({ log, system }: { log(message: string): void; system: System }): Connection {
  let direct = false;

  async function* read(address: URL): AsyncGenerator<Buffer> {
    const proxy = direct ? {} : await userProxy(address, { log, system });
    const standstill = new AbortController();
    const patience = setTimeout(() => standstill.abort(), STANDSTILL_MS);
    try {
      for await (const piece of await request(address, proxy, standstill.signal)) {
        patience.refresh();
        yield piece;
      }
    } catch (cause) {
      const detail = messageOf(cause);
      log(`update-connection ${detail}`);
      throw Object.assign(new Error('无法从更新服务器读取，请检查网络后重试', { cause }), { detail });
    } finally {
      clearTimeout(patience);
    }
  }

  return {
    read,
    async readText(address, limit) {
      const pieces: Buffer[] = [];
      let size = 0;
      for await (const piece of read(address)) {
        size += piece.length;
        if (size > limit) throw new Error('更新信息过大，无法读取');
        pieces.push(piece);
      }
      return Buffer.concat(pieces).toString();
    },
    useDirect() {
      direct = true;
    },
  };
}

/** An address, which may be relative to another. Only this machine itself may be asked without encryption. */
export function parseAddress(address: string, base?: URL): URL {
  const url = URL.parse(address, base?.href);
  const safe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopback(url));
  if (!safe || (base?.protocol === 'https:' && url.protocol !== 'https:')) {
    throw new Error('更新地址不正确，必须以 https:// 开头');
  }
  return url;
}

/** Settles with the answer that holds the bytes, wherever the server sends us for it. */
async function request(
  address: URL,
  proxyEnv: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  let place = address;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    const response = await ask(place, proxyEnv, signal);
    if (response.statusCode === 200) return response;

    response.destroy();
    const { location } = response.headers;
    if (!location) throw new Error(`HTTP ${response.statusCode}`);
    place = parseAddress(location, place);
  }
  throw new Error('Too many redirects');
}

async function ask(address: URL, proxyEnv: NodeJS.ProcessEnv, signal: AbortSignal): Promise<IncomingMessage> {
  const { Agent, get } = address.protocol === 'https:' ? https : http;
  const asked = get(address, { agent: new Agent({ proxyEnv }), signal });
  // What breaks off later is told by the response, too.
  asked.on('error', () => {});
  try {
    // A request that still waits for its proxy doesn't hear the signal itself.
    const [response] = await once(asked, 'response', { signal });
    return response;
  } catch (error) {
    if (signal.aborted && !asked.socket) throw new Error('ERR_PROXY_CONNECTION_FAILED No tunnel in time');
    throw connectionError(error as SystemError, address);
  }
}

interface SystemError extends NodeJS.ErrnoException {
  port?: number;
  hostname?: string;
  /** Of the single attempts, when a name has several addresses. */
  errors?: SystemError[];
}

/** Says when it was the proxy: whoever was on the way to anything but the server was on the way there. */
function connectionError(error: SystemError, address: URL): Error {
  const { code, port, hostname, message } = error.errors?.[0] ?? error;
  const defaultPort = address.protocol === 'https:' ? 443 : 80;
  const elsewhere =
    (port !== undefined && port !== Number(address.port || defaultPort)) ||
    (hostname !== undefined && hostname !== address.hostname);
  if (code === 'ERR_PROXY_TUNNEL') return new Error(`ERR_TUNNEL_CONNECTION_FAILED ${message}`);
  return new Error(elsewhere ? `ERR_PROXY_CONNECTION_FAILED ${message}` : message);
}
