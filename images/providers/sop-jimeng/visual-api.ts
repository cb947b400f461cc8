import { asText, isFilled, isRecord } from '../../../contract/payload.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { textDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { LARGEST, readBody } from '../bounded-body.ts';
import { PROTOCOLS } from '../sop-image-capabilities.ts';
import type { ImageTransport } from '../transport.ts';
import type { JimengCredential } from './credential.ts';
import { signRequest, timeText } from './sign-request.ts';

export const ENDPOINT = JIMENG.address;
export const REQ_KEY = JIMENG.model;

export type VisualAction = typeof JIMENG.submit | typeof JIMENG.query;

export interface TaskBody {
  req_key: string;
  prompt: string;
  width: number;
  height: number;
  force_single: true;
  image_urls?: string[];
}

export type QueriedTask =
  | { status: string; done: false }
  /** The picture's address, in the form of an answer of the other image services. */
  | { status: string; done: true; response: { data: [{ url: string }] } };

/** The service doesn't know the task any more, so there is no use in asking again. */
class TaskGoneError extends Error {
  readonly terminal = true;
}

/** What a failed request means. A submitted task may be charged, while asking for one costs nothing. */
const MEANINGS: Record<VisualAction, string> = {
  [JIMENG.submit]: '结果未知；请核对服务商记录，不自动重发',
  [JIMENG.query]: '保留原任务编号，可稍后再查询',
};
const LONGEST_PROMPT = PROTOCOLS.jimeng46_cv.prompt_budget.hard_max_chars;
const TIME_LIMIT_MS = 60_000;

/** What a task is submitted with. The prompt is never cut. */
export function body(prompt: string, { kind }: { kind?: string }, links: string[] = []): TaskBody {
  if (!prompt || [...prompt].length > LONGEST_PROMPT)
    throw refuse('本次即梦提示词超过800字符，请精简制作方向或已确认事实后重新计划；未截断原资料，未调用模型');
  const size = kind === 'detail' ? { width: 1776, height: 2368 } : { width: 2048, height: 2048 };
  return {
    req_key: REQ_KEY,
    prompt,
    ...size,
    force_single: true,
    ...(links.length > 0 && { image_urls: links }),
  };
}

/** A request that is ready to be sent. */
export function signed(
  action: VisualAction,
  body: object,
  { access_key_id, secret_access_key }: JimengCredential,
  at = new Date(),
) {
  if (!Object.hasOwn(MEANINGS, action)) throw refuse('即梦接口不支持这个操作，未提交请求');
  const url = new URL(ENDPOINT);
  url.search = String(new URLSearchParams({ Action: action, Version: JIMENG.version }));
  const text = JSON.stringify(body);
  const payload = textDigest(text);
  const headers = { 'x-date': timeText(at), 'x-content-sha256': payload };
  const { region, service } = JIMENG;
  const { authorization } = signRequest(
    { algorithm: 'HMAC-SHA256', region, service, at, keyId: access_key_id, secret: secret_access_key },
    { method: 'POST', url, headers, payload },
  );
  return {
    url: url.href,
    options: {
      method: 'POST',
      headers: { ...headers, 'Content-Type': 'application/json', Authorization: authorization },
      body: text,
      redirect: 'error',
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    } as const,
  };
}

/** Asks the service once, and returns its reply as it is. */
export async function call(
  action: VisualAction,
  body: object,
  credential: JimengCredential,
  transport: ImageTransport = fetch,
): Promise<unknown> {
  const { url, options } = signed(action, body, credential);
  const response = await transport(url, options).catch(cause => {
    throw new Error(`即梦接口没有答复，${MEANINGS[action]}`, { cause });
  });
  if (!response.ok) throw new Error(`即梦接口返回 HTTP ${response.status}，${MEANINGS[action]}`);
  try {
    return JSON.parse(String(await readBody(response, LARGEST.taskReply)));
  } catch (cause) {
    throw new Error(`即梦返回的内容无法读取，${MEANINGS[action]}`, { cause });
  }
}

/** Reads the reply to a submission. */
export function submitted(reply: unknown): { task_id: string; request_id: string } {
  const { code, request_id, data } = partsOf(reply);
  if (code !== JIMENG.success)
    throw new Error(`即梦提交未成功，服务码 ${asText(code) || '缺失'}；请核对服务商记录，不自动重发`);
  if (!isFilled(data.task_id))
    throw new Error('即梦没有返回任务编号，结果未知；请核对服务商记录，不自动重发');
  return { task_id: data.task_id, request_id: asText(request_id) };
}

/** Reads the reply to a query. */
export function queried(reply: unknown): QueriedTask {
  const { code, data } = partsOf(reply);
  if (code !== JIMENG.success)
    throw new Error(`即梦查询未成功，服务码 ${asText(code) || '缺失'}；保留原任务编号`);
  const status = asText(data.status);
  if (isOneOf(JIMENG.pending, status)) return { status, done: false };
  if (isOneOf(JIMENG.gone, status))
    throw new TaskGoneError('即梦任务已过期或不存在，无法再取回图片；请核对服务商记录');
  if (status !== JIMENG.done) throw new Error('即梦返回了无法识别的任务状态；保留原任务编号');
  const urls = data.image_urls;
  if (!Array.isArray(urls) || urls.length !== 1 || typeof urls[0] !== 'string')
    throw new Error('即梦任务已完成，但没有返回唯一一张图片；保留原任务编号');
  return { status, done: true, response: { data: [{ url: pictureAddress(urls[0]) }] } };
}

function pictureAddress(text: string): string {
  const url = URL.parse(text);
  if (url?.protocol !== 'https:' || url.username || url.password) throw new Error('即梦返回图片地址无效');
  return url.href;
}

function partsOf(reply: unknown) {
  const { code, request_id, data } = isRecord(reply) ? reply : {};
  return { code, request_id, data: isRecord(data) ? data : {} };
}

function isOneOf(statuses: readonly string[], status: string): boolean {
  return statuses.includes(status);
}
