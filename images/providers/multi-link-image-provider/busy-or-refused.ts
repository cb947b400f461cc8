import { KEY_REFUSED, SERVICE_BUSY } from '../../../contract/images/single-image.ts';
import { ProviderError, type ServiceReply } from '../provider-error.ts';
import type { UsageEvent } from '../usage-log.ts';
import type { Tell } from './order-types.ts';
import type { RequestRecord, RequestRecords } from './request-records.ts';
import type { ServiceAnswer } from './service-connection.ts';

/** After these answers, the service has refused the request for certain, and charges nothing. */
export const COSTS_NOTHING = [400, 401, 403, 404, 422];

/** Its name takes this place. One-click images need several models, and the seller may have opened only some of them. */
const MODEL = '{model}';

/** What the seller can do about a refusal: by the service's own code, or else by the status. */
const REMEDIES: [code: RegExp, hint: string][] = [
  [
    /NotOpen|InvalidEndpointOrModel/,
    `${KEY_REFUSED}：模型“${MODEL}”还没有开通，请在火山方舟控制台的“开通管理”中开通`,
  ],
  [/Overdue/, `${KEY_REFUSED}：账号已欠费，请到火山方舟充值`],
  [/Sensitive| 50[45]1\d$/, '图片或文字没有通过图片服务的审核，请更换图片或修改文字'],
];
const HINTS: Record<number, string> = {
  401: `${KEY_REFUSED}，请更换密钥`,
  403: `${KEY_REFUSED}，请核对模型访问权限`,
  429: SERVICE_BUSY,
};

export type Ended = (status: UsageEvent['status'], error_code?: string) => void;

/** What the seller reads when the service has refused a request. */
export function refusalText(refusal: string, http_status: number, model: string): string {
  const [, remedy] = REMEDIES.find(([code]) => code.test(refusal)) ?? [];
  const hint = remedy?.replace(MODEL, model) ?? HINTS[http_status] ?? '请核对图片和图片渠道的设置';
  return `${refusal}：${hint}`;
}

/** Records a refusal, and returns what the seller learns about it. */
export async function refused(
  { http_status, provider_request_id, refusal, reply: said }: Extract<ServiceAnswer, { refusal: string }>,
  record: RequestRecord,
  ended: Ended,
  { records, tell }: { records: RequestRecords; tell: Tell },
): Promise<ProviderError> {
  const error = refusalText(refusal, http_status, record.profile_model);
  const reply = { ...said, provider_request_id };
  const failed = { ...record, http_status, error, provider_request_id };
  if (http_status === 429) {
    const at = new Date().toISOString();
    const attempt = { at, http_status, provider_request_id, accepted: false } as const;
    const rate_limit_attempts = [...record.rate_limit_attempts, attempt];
    await records.keep({ ...failed, state: 'rate_limited_not_accepted', rate_limit_attempts });
    ended('failure', 'PROVIDER_RATE_LIMITED');
    const { request_id, body_hash } = record;
    const details = { http_status, rate_limit_count: rate_limit_attempts.length } as const;
    // The caller learns the same from the error.
    await tell({ type: 'rate_limited', request_id, body_hash, accepted: false, ...details }).catch(() => {});
    return new ProviderError(error, 'PROVIDER_RATE_LIMITED', { ...details, reply });
  }
  if (COSTS_NOTHING.includes(http_status)) {
    await records.keep({ ...failed, state: 'rejected' });
    ended('failure', 'PROVIDER_REJECTED');
    return new ProviderError(error, 'PROVIDER_REJECTED', { http_status, reply });
  }
  ended('unknown', `HTTP_${http_status}`);
  return unknownOutcome(refusal, record, { http_status, reply });
}

export function unknownOutcome(
  reason: string,
  { request_id, body_hash }: RequestRecord,
  more: { http_status?: number; reply?: ServiceReply; cause?: unknown },
): ProviderError {
  const message = `图片请求中断：${reason}，结果未知，请核对原请求，不自动重提`;
  const details = { request_id, body_hash };
  return new ProviderError(message, 'PROVIDER_RESULT_UNKNOWN', { details, ...more });
}
