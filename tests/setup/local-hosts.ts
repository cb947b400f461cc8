import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type RequestListener, setGlobalProxyFromEnv } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { fileURLToPath } from 'node:url';

/** Outside hosts, played on this machine under their real names. Nothing reaches the network. */
export interface LocalHosts {
  /** With these variables, another program reaches the hosts. */
  environment: Record<string, string>;
  /** No new request gets a connection. Those that were taken are still answered. Returns a function that ends it. */
  disconnect(): () => void;
  close(): Promise<void>;
}

/** Also for other test servers. It holds for the hosts that tests play, for `elsewhere.example` and for this machine. */
export const CERTIFICATE_FILE = fileURLToPath(new URL('test-certificate.pem', import.meta.url));

/** From now on, each request of this process to an https address arrives here, also with `fetch`. */
export async function openLocalHosts(answer: RequestListener): Promise<LocalHosts> {
  const certificate = readFileSync(CERTIFICATE_FILE, 'utf8');
  const sockets = new Set<Socket>();
  let isConnected = true;
  const server = createTlsServer({ key: certificate, cert: certificate }, answer);
  // Clients ask this server to lead them to a host, and always meet the same one.
  const proxy = createServer().on('connect', (_, socket: Socket) => {
    if (!isConnected) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    sockets.add(socket.on('error', () => {}).on('close', () => sockets.delete(socket)));
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    server.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');

  const { port } = proxy.address() as AddressInfo;
  const environment = {
    NODE_USE_ENV_PROXY: '1',
    HTTPS_PROXY: `http://127.0.0.1:${port}`,
    NODE_EXTRA_CA_CERTS: CERTIFICATE_FILE,
  };
  const leave = enter(environment);
  return {
    environment,
    disconnect() {
      isConnected = false;
      return () => {
        isConnected = true;
      };
    },
    async close() {
      leave();
      for (const socket of sockets) socket.destroy();
      proxy.close();
      // Browsers keep connections for later.
      proxy.closeAllConnections();
      await once(proxy, 'close');
    },
  };
}

/** Does for this process what these variables do for a new one. Returns a function that ends it. */
export function enter({ HTTPS_PROXY, NODE_EXTRA_CA_CERTS }: Record<string, string>): () => void {
  const trusted = getCACertificates();
  setDefaultCACertificates([...trusted, readFileSync(String(NODE_EXTRA_CA_CERTS), 'utf8')]);
  const restoreProxy = setGlobalProxyFromEnv({ HTTPS_PROXY });
  return () => {
    restoreProxy();
    setDefaultCACertificates(trusted);
  };
}
