import { subscribe } from 'node:diagnostics_channel';
import { asText, isRecord } from '../../../contract/payload.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import { LARGEST, readBody } from '../largest-answers.ts';
import { ProviderError, type ServiceReply } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';
import type { ServiceChannel } from './order-types.ts';

export interface ServiceRequest {
  /** As the seller reads it. */
  service: string;
  url: string;
  headers: Record<string, string>;
  /** JSON. */
  body: Blob | string;
  /** Some services repeat the keys that they refuse. */
  keys: string[];
  /** Finds the task in an answer. Only for a service that works in tasks. */
  taskIn?(answer: Record<string, unknown>): string | undefined;
}

/** What the service has said for certain: its answer, the task that it works on, or why there is neither. */
export type ServiceAnswer = { http_status: number; provider_request_id: string } & (
  | { response: Record<string, unknown> }
  | { provider_task_id: string }
  /** The status, with the service's own code for the reason, and all that it says. */
  | { refusal: string; reply: ServiceReply }
);

const TIME_LIMIT_MS = 300_000;
/** Of an answer that can't be read. It is only kept for whoever looks into the failure. */
const LONGEST_TEXT = 2000;

/** Why connections couldn't be made. Only here, `fetch` tells that from a connection that broke after the request was sent. */
const unconnected = new WeakSet<object>();
subscribe('undici:client:connectError', message => unconnected.add(Object(message).error));

/** A request to one of Ark's models. */
export function arkRequest(
  { base_url }: Pick<ServiceChannel, 'base_url'>,
  path: string,
  key: string,
  body: Blob,
): ServiceRequest {
  return {
    service: 'Seedream',
    url: `${base_url.replace(/\/$/, '')}${path}`,
    headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
    body,
    keys: [key],
  };
}

/** Sends a request once. When it fails, nobody knows what has become of the request, unless `neverSent` says so. */
export async function askService(send: ImageTransport, request: ServiceRequest): Promise<ServiceAnswer> {
  const { url, headers, body, taskIn } = request;
  const response = await send(url, {
    method: 'POST',
    headers,
    body,
    redirect: 'error',
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  if (!response.ok) {
    const text = await readBody(response, LARGEST.refusal).then(String, () => '');
    return refusalOf(response, text, request);
  }
  const text = String(await readBody(response, LARGEST.answer));
  const received = parse(text);
  if (!received) throw refuse('图片服务返回的内容无法读取');
  const answer = { http_status: response.status, provider_request_id: requestIdOf(response, received) };
  if (!taskIn) return { ...answer, response: received };
  const provider_task_id = taskIn(received);
  return provider_task_id ? { ...answer, provider_task_id } : refusalOf(response, text, request);
}

export function neverSent(error: unknown): boolean {
  // So a simulation says that it isn't ready.
  if (error instanceof ProviderError) return error.failed_before_submit;
  // A proxy that refuses to connect is the cause of the cause.
  const { cause } = Object(error);
  return [cause, Object(cause).cause].some(reason => unconnected.has(reason));
}

/** Why there is no answer, in a few words. */
export function reasonOf(error: unknown): string {
  if (error instanceof Refusal) return error.message;
  const { name, code, cause } = Object(error);
  if (/Timeout|Abort/.test(`${name} ${Object(cause).name}`)) return '请求超时';
  return String(Object(cause).code ?? code ?? '连接中断');
}

function refusalOf(
  response: Response,
  answer: string,
  { service, keys }: ServiceRequest,
): Extract<ServiceAnswer, { refusal: string }> {
  const text = keys.reduce((rest, key) => rest.replaceAll(key, ''), answer);
  const body = parse(text);
  const { code, message } = reasonIn(body ?? {});
  const shown = String(code ?? '')
    .replaceAll(/[^\w.-]/g, '')
    .slice(0, 100);
  const failure = response.ok ? `${service}没有返回任务编号，服务码` : `${service} HTTP ${response.status}`;
  return {
    http_status: response.status,
    provider_request_id: requestIdOf(response, body),
    refusal: `${failure} ${shown}`.trim(),
    reply: {
      ...(code !== undefined && { provider_code: String(code) }),
      ...(message !== undefined && { provider_message: String(message) }),
      content_type: response.headers.get('content-type') ?? '',
      ...(!body && text !== '' && { response_text: text.slice(0, LONGEST_TEXT) }),
    },
  };
}

/** Where it stands depends on the service, and on whether its gateway has refused the request already. */
function reasonIn({ error, ResponseMetadata, ...top }: Record<string, unknown>) {
  const { Error: refused } = Object(ResponseMetadata);
  if (isRecord(refused)) return { code: refused.Code, message: refused.Message };
  const { code = top.code, message = top.message } = isRecord(error) ? error : {};
  return { code, message };
}

function requestIdOf({ headers }: Response, body: Record<string, unknown> | undefined): string {
  const { request_id, ResponseMetadata } = body ?? {};
  return headers.get('x-request-id') ?? asText(request_id ?? Object(ResponseMetadata).RequestId);
}

function parse(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
