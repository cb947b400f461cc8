import { asText, isFilled, isRecord } from '../../../contract/payload.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { textDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { LARGEST, readBody } from '../largest-answers.ts';
import { ProviderError, unusable } from '../provider-error.ts';
import { PROTOCOLS } from '../sop-image-capabilities.ts';
import type { ImageTransport } from '../transport.ts';
import type { JimengCredential } from './credential.ts';
import { signRequest, timeText } from './sign-request.ts';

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

/** Service codes of a task whose photos, prompt or picture didn't pass the service's review. */
const REVIEW_REFUSED = /^50[45]1\d$/;
const LONGEST_PROMPT = PROTOCOLS.jimeng46_cv.prompt_budget.hard_max_chars;
const TIME_LIMIT_MS = 60_000;

/** What a task is submitted with. The prompt is never cut. */
export function body(prompt: string, { kind }: { kind?: string }, links: string[] = []): TaskBody {
  if (!prompt || [...prompt].length > LONGEST_PROMPT)
    throw refuse('本次即梦提示词超过800字符，请精简制作方向或已确认事实后重新计划；未截断原资料，未调用模型');
  const size = kind === 'detail' ? { width: 1776, height: 2368 } : { width: 2048, height: 2048 };
  return {
    req_key: JIMENG.model,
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
  const url = new URL(JIMENG.address);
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
    headers: { ...headers, 'Content-Type': 'application/json', Authorization: authorization },
    body: text,
  };
}

/** Finds the task in the reply to a submission. */
export function submitted(reply: unknown): string | undefined {
  const { code, data } = fieldsOf(reply);
  if (code === JIMENG.success && isFilled(data.task_id)) return data.task_id;
}

/** Asks once for a task. That costs nothing. */
export async function queryTask(
  task_id: string,
  credential: JimengCredential,
  transport: ImageTransport = fetch,
): Promise<QueriedTask> {
  const query = { req_key: JIMENG.model, task_id, req_json: JSON.stringify({ return_url: true }) };
  const { url, ...request } = signed(JIMENG.query, query, credential);
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  const response = await transport(url, { method: 'POST', ...request, redirect: 'error', signal }).catch(
    cause => {
      throw new Error('即梦没有答复', { cause });
    },
  );
  const reply = await readReply(response);
  // A task that was refused may come with such a status, too.
  if (!response.ok && !isRefused(reply)) throw new Error(`即梦接口返回 HTTP ${response.status}`);
  return queried(reply);
}

async function readReply(response: Response): Promise<unknown> {
  try {
    return JSON.parse(String(await readBody(response, LARGEST.taskReply)));
  } catch (cause) {
    if (!response.ok) return undefined;
    throw new Error('即梦返回的内容无法读取', { cause });
  }
}

/**
 * Reads the reply to a query. Fails with `PROVIDER_OUTCOME_UNKNOWN` when the task will never give a picture, and with
 * `PROVIDER_IMAGE_MISSING` when the service doesn't know it: a new task isn't always known at once.
 */
export function queried(reply: unknown): QueriedTask {
  const { code, data } = fieldsOf(reply);
  if (isRefused(reply))
    throw unusable(`图片没有通过即梦的审核，服务码 ${code}，请换一张照片或改文字，再重新制作`);
  if (code !== JIMENG.success) throw new Error(`即梦查询未成功，服务码 ${String(code ?? '缺失')}`);
  const status = asText(data.status);
  if (JIMENG.pending.some(known => known === status)) return { status, done: false };
  if (status === JIMENG.expired) throw unusable('即梦任务已过期，无法再取回图片，请重新制作');
  if (status === JIMENG.unknown)
    throw new ProviderError('即梦找不到这个任务，可能已过期，或换了别的账号的密钥', 'PROVIDER_IMAGE_MISSING');
  if (status !== JIMENG.done) throw new Error('即梦返回了无法识别的任务状态');
  const urls = data.image_urls;
  if (!Array.isArray(urls) || urls.length !== 1 || typeof urls[0] !== 'string')
    throw unusable('即梦任务已完成，但没有返回唯一一张图片，请重新制作');
  return { status, done: true, response: { data: [{ url: pictureAddress(urls[0]) }] } };
}

function isRefused(reply: unknown): boolean {
  return REVIEW_REFUSED.test(String(fieldsOf(reply).code));
}

function pictureAddress(text: string): string {
  const url = URL.parse(text);
  if (url?.protocol !== 'https:' || url.username || url.password)
    throw unusable('即梦返回的图片地址无效，请重新制作');
  return url.href;
}

function fieldsOf(reply: unknown) {
  const { code, request_id, data } = isRecord(reply) ? reply : {};
  return { code, request_id, data: isRecord(data) ? data : {} };
}
