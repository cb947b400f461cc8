import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pause } from 'node:timers/promises';
import type { OneclickText } from '../../images/providers/image-provider-test-request/oneclick-answers.ts';
import { answerUsually, type Reply, serviceOf } from './image-answers.ts';
import { type LocalHosts, openLocalHosts } from './local-hosts.ts';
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

export interface ImageService extends LocalHosts {
  /** All that were taken whole, in this order. */
  requests: Record<Service, TakenRequest[]>;
  /** Waits until a service has taken this number of requests, and returns the last of them. */
  taken(service: Service, count?: number): Promise<TakenRequest>;
  /**
   * Sets the answers to the next requests, one each. With nothing, it is the usual answer. A promise holds the answer back.
   */
  next(service: Service, ...answers: PlannedAnswer[]): void;
  /** Forgets those that nobody has asked for. */
  clear(service: Service): void;
}

type PlannedAnswer = Answer | undefined | Promise<Answer | undefined>;

/** Plays the image services on this machine. */
export async function openImageService(): Promise<ImageService> {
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
  const hosts = await openLocalHosts(async (request, response) => {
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
  return {
    ...hosts,
    requests,
    async taken(name, count = 1) {
      while (requests[name].length < count) await pause(10);
      return requests[name][count - 1] as TakenRequest;
    },
    next(name, ...answers) {
      planned.set(name, [...(planned.get(name) ?? []), ...answers]);
    },
    clear: name => void planned.delete(name),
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
