import type { IncomingMessage } from 'node:http';
import { finished } from 'node:stream/promises';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import type { Payload } from '../../contract/commands/index.ts';
import { maskSecrets } from '../../contract/mask-secrets.ts';
import { PayloadError } from '../../contract/payload.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import type { ListingJobService } from '../collaborators.ts';
import type { Router } from '../router/index.ts';
import { checkSender } from './allowed-senders.ts';
import { imagePlanCommand } from './image-plans.ts';
import { readBody } from './request-body.ts';

export interface Answering {
  token: string;
  /** False while an update is being prepared. */
  authorized(): boolean;
  route: ListingJobService['answerProgram'];
  invoke: Router['invoke'];
}

interface Answer {
  status: number;
  /** JSON. A list comes in pieces, as its rows are read. */
  content: string | AsyncIterable<string>;
}

interface Failure extends Error {
  status?: number;
  /** What stands in the way of a plan. */
  blocking_items?: unknown;
}

const REST_LIMIT_MS = 2_000;

/** Answers a request. Before an error is returned, the client gets some time to send the rest of its request. */
export async function answer(answering: Answering, request: IncomingMessage): Promise<Answer> {
  try {
    checkSender(answering, request);
    const { method = '', url: path = '' } = request;
    const data = await serve(answering, method, path, await readBody(request));
    // The work of an execution continues after its answer.
    return { status: path.endsWith('/execute') ? 202 : 200, content: written(data) };
  } catch (error) {
    await skipRest(request);
    return failure(error);
  }
}

function written(data: unknown): Answer['content'] {
  if (isList(data)) return writtenList(data);
  return toJson({ ok: true, data });
}

function isList(data: unknown): data is AsyncIterable<unknown> {
  return typeof data === 'object' && data !== null && Symbol.asyncIterator in data;
}

async function* writtenList(rows: AsyncIterable<unknown>): AsyncGenerator<string> {
  yield '{"ok":true,"data":[';
  let border = '';
  for await (const row of rows) {
    // To read a large row and to write it takes long enough each.
    await letOthersRun();
    yield border + toJson(row);
    border = ',';
  }
  yield ']}';
}

/** There is a limit to the length of a text. */
function toJson(value: unknown): string {
  try {
    return JSON.stringify(value);
  } catch (cause) {
    throw Object.assign(refuse('答复的内容太多，无法发送', 500), { cause });
  }
}

function serve({ route, invoke }: Answering, method: string, path: string, body: Payload): Promise<unknown> {
  const command = imagePlanCommand(method, path, body);
  return command ? invoke(command.type, command.payload) : route(method, path, body);
}

/** Receives the rest of a request. A client whose connection is closed while it sends would never get the answer. */
async function skipRest(request: IncomingMessage): Promise<void> {
  request.resume();
  await finished(request, { signal: AbortSignal.timeout(REST_LIMIT_MS) }).catch(() => {});
}

/** An error without the status of an HTTP error is answered as a bad request. */
function failure(error: unknown): Answer {
  const { status = 400, blocking_items } = error as Failure;
  // Whoever wrote the other program wants to know which field was wrong.
  const field = error instanceof PayloadError && error.cause ? `（${error.cause}）` : '';
  return {
    status: status >= 400 && status < 600 ? status : 400,
    content: toJson({
      ok: false,
      error: maskSecrets(messageOf(error) + field),
      ...(Array.isArray(blocking_items) && { blocking_items }),
    }),
  };
}
