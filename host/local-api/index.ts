import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { chmod, mkdir } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { replaceFile } from '../../platform/files.ts';
import { encrypt } from '../../platform/secrets.ts';
import { type Answering, answer } from './answer.ts';

export interface LocalApi {
  port: number;
  /** Waits at most a second for answers that are being sent. Then it closes all connections. */
  close(): Promise<void>;
}

/** The content of the file in which a client on this computer finds the server. */
interface LocalApiConnection {
  api_version: 1;
  url: string;
  credential_file: string;
  process_id: number;
}

const ADDRESS = '127.0.0.1';
const CREDENTIAL_FILE = 'access.dpapi';

/** How long a client may take to send its request, in milliseconds. The answer may take longer. */
const TIME_LIMITS = { headersTimeout: 10_000, requestTimeout: 120_000 };
const CLOSE_LIMIT_MS = 1_000;

const HEADERS = {
  'Content-Type': 'application/json; charset=utf-8',
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
};

/** Starts the server through which other programs of the same user work with listing jobs. */
export async function startLocalApi({
  root,
  ...answering
}: Omit<Answering, 'token'> & { root: string }): Promise<LocalApi> {
  const token = randomBytes(32).toString('base64url');
  const credential = await encrypt(token);

  const server = createServer(TIME_LIMITS, async (request, response) => {
    const { status, content } = await answer({ ...answering, token }, request);
    // The connection is closed when the server is closing, or when the client hasn't sent its whole request.
    if (!server.listening || !request.complete) response.setHeader('Connection', 'close');
    response.writeHead(status, HEADERS);
    if (typeof content === 'string') response.end(content);
    // It goes on as fast as the client receives it. When it breaks off, the connection is closed.
    else await pipeline(content, response).catch(() => {});
  });
  server.listen(0, ADDRESS);
  await once(server, 'listening');
  // When a connection can't be accepted, only its client fails.
  server.on('error', () => {});

  const { port } = server.address() as AddressInfo;
  try {
    await announce(join(root, 'runtime/local-api'), port, credential);
  } catch (error) {
    await close(server);
    throw error;
  }
  return { port, close: () => close(server) };
}

/** The connection file is written last. So a client that reads it also finds the right credential. */
async function announce(folder: string, port: number, credential: Uint8Array): Promise<void> {
  await mkdir(folder, { recursive: true });
  await chmod(folder, 0o700);
  await replaceFile(join(folder, CREDENTIAL_FILE), credential);
  const connection: LocalApiConnection = {
    api_version: 1,
    url: `http://${ADDRESS}:${port}`,
    credential_file: CREDENTIAL_FILE,
    process_id: process.pid,
  };
  await replaceFile(join(folder, 'connection.json'), JSON.stringify(connection, null, 2));
}

async function close(server: Server): Promise<void> {
  const closed = new Promise(resolve => server.close(resolve));
  const cut = setTimeout(() => server.closeAllConnections(), CLOSE_LIMIT_MS);
  await closed;
  clearTimeout(cut);
}
