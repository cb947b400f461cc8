import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse, setGlobalProxyFromEnv } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { fileURLToPath } from 'node:url';
import type { OneclickText } from '../../images/providers/image-provider-test-request/oneclick-answers.ts';
import { answerUsually, type Reply, serviceOf } from './image-answers.ts';
import { answerText, textServiceOf } from './text-answers.ts';

/** What the service does in place of its usual answer. A refusal has a JSON error, unless it has another body. */
export type Answer =
  | Reply
  | Change
  /** It takes the request and never answers. */
  | 'hang'
  /** The answer stops in the middle. */
  | 'hang-halfway'
  /** The connection breaks after the request was taken. */
  | 'break-off'
  /** The answer never ends. */
  | 'flood';

/** Makes another answer of the usual one. */
export type Change = (usual: Reply) => Reply | Promise<Reply>;

/**
 * Ark's images and what its text model does for one-click images, the downloads of finished pictures, the visual API's tasks, the
 * object storage, and foreign hosts.
 */
export type Service = 'images' | OneclickText | 'downloads' | 'tasks' | 'storage' | 'foreign';

export interface TakenRequest {
  method: string;
  url: URL;
  /** The bearer key, or the whole authorisation of a signed request. */
  key: string;
  headers: IncomingMessage['headers'];
  /** Parsed, if it is JSON. */
  body: unknown;
  /** In milliseconds since the epoch. */
  at: number;
}

export interface ImageService {
  /** All that were taken whole, in this order. */
  requests: Record<Service, TakenRequest[]>;
  /** Waits until a service has taken this number of requests, and returns the last of them. */
  taken(service: Service, count?: number): Promise<TakenRequest>;
  /**
   * Sets the answers to the next requests, one each. With nothing, it is the usual answer. A promise holds the answer back.
   */
  next(service: Service, ...answers: PlannedAnswer[]): void;
  /** No new request gets a connection. Those that were taken are still answered. Returns a function that ends it. */
  disconnect(): () => void;
  /** With these variables, another program reaches the service under the real host names. */
  environment: Record<string, string>;
  close(): Promise<void>;
}

type PlannedAnswer = Answer | undefined | Promise<Answer | undefined>;

/** Also for other test servers. It holds for the hosts of the image services, for `elsewhere.example` and for this machine. */
export const CERTIFICATE_FILE = fileURLToPath(new URL('test-certificate.pem', import.meta.url));

/**
 * Plays the image services on this machine. From now on, each request of this process to an https address arrives here, also
 * with `fetch`. Nothing reaches the network.
 */
export async function openImageService(): Promise<ImageService> {
  const certificate = readFileSync(CERTIFICATE_FILE, 'utf8');
  const requests: ImageService['requests'] = {
    images: [],
    plans: [],
    texts: [],
    checks: [],
    readings: [],
    downloads: [],
    tasks: [],
    storage: [],
    foreign: [],
  };
  const planned = new Map<Service, PlannedAnswer[]>();
  const sockets = new Set<Socket>();
  let isConnected = true;

  const service = createTlsServer({ key: certificate, cert: certificate }, async (request, response) => {
    // Else the next request would go through after `disconnect`.
    response.shouldKeepAlive = false;
    try {
      const taken = await take(request);
      const text = textServiceOf(taken.body);
      const other = serviceOf(taken.url);
      const name = text ?? other;
      requests[name].push(taken);
      const answer = await planned.get(name)?.shift();
      const usual = () => (text ? answerText(taken) : answerUsually(other, taken));
      const given = typeof answer === 'function' ? await answer(await usual()) : (answer ?? (await usual()));
      await give(given, response);
    } catch (failure) {
      // The client has gone, or the test has sent something that no service understands.
      console.error(failure);
      response.destroy();
    }
  });
  // Clients ask this server to lead them to a host, and always meet the service.
  const proxy = createServer().on('connect', (_, socket: Socket) => {
    if (!isConnected) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    sockets.add(socket.on('error', () => {}).on('close', () => sockets.delete(socket)));
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    service.emit('connection', socket);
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
    requests,
    environment,
    async taken(name, count = 1) {
      while (requests[name].length < count) await pause(10);
      return requests[name][count - 1] as TakenRequest;
    },
    next(name, ...answers) {
      planned.set(name, [...(planned.get(name) ?? []), ...answers]);
    },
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

async function take(request: IncomingMessage): Promise<TakenRequest> {
  const { method = '', headers, url } = request;
  const bytes = await buffer(request);
  const isJson = headers['content-type']?.startsWith('application/json');
  return {
    method,
    url: new URL(`https://${headers.host}${url}`),
    key: (headers.authorization ?? '').replace(/^Bearer /, ''),
    headers,
    body: isJson ? JSON.parse(bytes.toString()) : bytes,
    at: Date.now(),
  };
}

async function give(answer: Exclude<Answer, Change>, response: ServerResponse): Promise<void> {
  if (answer === 'hang') return;
  if (answer === 'break-off') return void response.destroy();
  if (answer === 'hang-halfway') {
    response.writeHead(200, { 'Content-Type': 'application/json', 'Content-Length': 1000 });
    return void response.write('{"data":');
  }
  if (answer === 'flood') {
    response.writeHead(200, { 'Content-Type': 'application/json' });
    // The client ends it.
    return pipeline(spaces(), response).catch(() => {});
  }
  const {
    status = 200,
    headers,
    body = status < 400 ? '' : { error: { code: 'RequestRefused', message: 'refused' } },
  } = answer;
  const isData = typeof body === 'string' || body instanceof Uint8Array;
  response.writeHead(status, { ...(!isData && { 'Content-Type': 'application/json' }), ...headers });
  response.end(isData ? body : JSON.stringify(body));
}

function* spaces(): Generator<Buffer> {
  const part = Buffer.alloc(1024, ' ');
  while (true) yield part;
}
