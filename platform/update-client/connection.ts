import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { isLoopback } from '../desktop/index.ts';
import { messageOf } from '../failure.ts';
import type { System } from '../system.ts';
import { userProxy } from './proxy.ts';

export interface Connection {
  /** The content of an address, piece by piece. */
  read(address: URL): AsyncIterable<Buffer>;
  /** The text of an address. Fails when it is longer than `limit` bytes. */
  readText(address: URL, limit: number): Promise<string>;
  /** Stops using the user's proxy. */
  useDirect(): void;
}

const NO_DATA_LIMIT_MS = 30_000;
const MOST_REDIRECTS = 5;

export function openConnection({ log, system }: { log(message: string): void; system: System }): Connection {
  let direct = false;

  async function* read(address: URL): AsyncGenerator<Buffer> {
    const proxy = direct ? {} : await userProxy(address, { log, system });
    const noData = new AbortController();
    const timer = setTimeout(() => noData.abort(), NO_DATA_LIMIT_MS);
    try {
      for await (const piece of await request(address, proxy, noData.signal)) {
        timer.refresh();
        yield piece;
      }
    } catch (cause) {
      const detail = messageOf(cause);
      log(`update-connection ${detail}`);
      throw Object.assign(new Error('无法从更新服务器读取，请检查网络后重试', { cause }), { detail });
    } finally {
      clearTimeout(timer);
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

/** Checks an address, which may be relative to `base`. It must use https, except on this machine. */
export function parseAddress(address: string, base?: URL): URL {
  const url = URL.parse(address, base?.href);
  const safe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopback(url));
  if (!safe || (base?.protocol === 'https:' && url.protocol !== 'https:')) {
    throw new Error('更新地址不正确，必须以 https:// 开头');
  }
  return url;
}

/** Follows the server's redirects, and returns the final response. */
async function request(
  address: URL,
  proxyEnv: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  let current = address;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    const response = await ask(current, proxyEnv, signal);
    if (response.statusCode === 200) return response;

    response.destroy();
    const { location } = response.headers;
    if (!location) throw new Error(`HTTP ${response.statusCode}`);
    current = parseAddress(location, current);
  }
  throw new Error('Too many redirects');
}

async function ask(address: URL, proxyEnv: NodeJS.ProcessEnv, signal: AbortSignal): Promise<IncomingMessage> {
  const { Agent, get } = address.protocol === 'https:' ? https : http;
  const request = get(address, { agent: new Agent({ proxyEnv }), signal });
  // Later errors also reach the reader of the response.
  request.on('error', () => {});
  try {
    // The request itself ignores the signal while it waits for its proxy.
    const [response] = await once(request, 'response', { signal });
    return response;
  } catch (error) {
    if (signal.aborted && !request.socket) throw new Error('ERR_PROXY_CONNECTION_FAILED No tunnel in time');
    throw connectionError(error as SystemError, address);
  }
}

interface SystemError extends NodeJS.ErrnoException {
  port?: number;
  hostname?: string;
  /** The errors of the single attempts, when a server name has several addresses. */
  errors?: SystemError[];
}

/**
 * Marks the errors of the proxy. A failed connection to another port or name than the server's was a connection to the
 * proxy.
 */
function connectionError(error: SystemError, address: URL): Error {
  const { code, port, hostname, message } = error.errors?.[0] ?? error;
  const defaultPort = address.protocol === 'https:' ? 443 : 80;
  const isOfProxy =
    (port !== undefined && port !== Number(address.port || defaultPort)) ||
    (hostname !== undefined && hostname !== address.hostname);
  if (code === 'ERR_PROXY_TUNNEL') return new Error(`ERR_TUNNEL_CONNECTION_FAILED ${message}`);
  return new Error(isOfProxy ? `ERR_PROXY_CONNECTION_FAILED ${message}` : message);
}
