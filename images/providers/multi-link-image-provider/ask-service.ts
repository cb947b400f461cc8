import { subscribe } from 'node:diagnostics_channel';
import { isRecord } from '../../../contract/payload.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import { LARGEST, readBody } from '../bounded-body.ts';
import { ProviderError, type ServiceReply } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';

export interface ArkRequest {
  base_url: string;
  /** Of the service at this address. */
  path: string;
  key: string;
  /** As JSON. */
  body: Blob;
}

/** What the service has said for certain: its answer, or why it gave none. */
export type ArkAnswer = { http_status: number; provider_request_id: string } & (
  | { response: Record<string, unknown> }
  /** The status, with the service's own code for the reason, and all that it says. */
  | { refusal: string; reply: ServiceReply }
);

const TIME_LIMIT_MS = 300_000;
/** Of an answer that can't be read. It is only kept for whoever looks into the failure. */
const LONGEST_TEXT = 2000;

/** Why connections couldn't be made. Only here, `fetch` tells that from a connection that broke after the request was sent. */
const unconnected = new WeakSet<object>();
subscribe('undici:client:connectError', message => unconnected.add(Object(message).error));

/** Sends a request once. When it fails, nobody knows what has become of the request, unless `neverSent` says so. */
export async function askArk(
  send: ImageTransport,
  { base_url, path, key, body }: ArkRequest,
): Promise<ArkAnswer> {
  const response = await send(`${base_url.replace(/\/$/, '')}${path}`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
    body,
    redirect: 'error',
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  const answer = {
    http_status: response.status,
    provider_request_id: response.headers.get('x-request-id') ?? '',
  };
  if (!response.ok) return { ...answer, ...(await refusalOf(response, key)) };
  const received = parse(await readBody(response, LARGEST.answer));
  if (!received) throw refuse('图片服务返回的内容无法读取');
  return { ...answer, response: received };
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

/** Some services repeat the key that they refuse. */
async function refusalOf(response: Response, key: string): Promise<{ refusal: string; reply: ServiceReply }> {
  const text = await readBody(response, LARGEST.refusal).then(
    bytes => bytes.toString().replaceAll(key, ''),
    () => '',
  );
  const body = parse(Buffer.from(text));
  const { error, ...top } = body ?? {};
  const { code = top.code, message = top.message } = isRecord(error) ? error : {};
  const shown = String(code ?? '')
    .replaceAll(/[^\w.-]/g, '')
    .slice(0, 100);
  return {
    refusal: `Seedream HTTP ${response.status} ${shown}`.trim(),
    reply: {
      ...(code !== undefined && { provider_code: String(code) }),
      ...(message !== undefined && { provider_message: String(message) }),
      content_type: response.headers.get('content-type') ?? '',
      ...(!body && text !== '' && { response_text: text.slice(0, LONGEST_TEXT) }),
    },
  };
}

function parse(bytes: Buffer): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(String(bytes));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
