import type { ImageProfile } from '../../contract/images/channels.ts';
import type { ProviderDiagnostic } from '../../contract/images/provider-diagnostic.ts';
import { ARK } from '../../contract/service-addresses.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { safeProviderField, sanitizeProviderText } from './masked-service-answer.ts';

/** What is read of a plan. */
export interface DiagnosedPlan {
  id: string;
  profile: Pick<ImageProfile, 'id' | 'protocol' | 'base_url' | 'model'>;
}

/** What is read of a planned image, or of a picture that is made for one. */
export interface DiagnosedSlot {
  id: string;
  attempt?: { id: string; body_hash: string; input_images?: { asset_id: string; role: string }[] };
  provider_request_id?: string;
  prompt_bundle?: { prompt?: string };
  size?: string;
  width?: number;
  height?: number;
}

/** What is known of the failure. */
export interface ProviderFailure {
  /** The request. */
  body?: { size?: string };
  /** The texts that must not be stored, such as the key of the request. */
  secrets?: string[];
  http_status?: number;
  provider_request_id?: string;
  category?: string;
  category_label?: string;
  next_action?: string;
  provider_code?: unknown;
  provider_message?: unknown;
  response_text?: string;
  response_hash?: string;
  parser_error?: string;
  content_type?: string;
  retry_semantics?: string;
  result_state?: string;
}

const CHECK_RECORD = '到图片服务的控制台核对这次请求，不会自动重发';

/** What the seller can do, by category. */
const NEXT_ACTIONS = new Map([
  ['authentication_failed', '检查Ark API Key与账号权限，不自动重试'],
  ['permission_denied', '检查模型权限与地域配置，不自动重试'],
  ['rate_limited', '等待服务商限流解除，用户明确重新开始前不重发'],
  ['invalid_parameter', '检查图片的文字、尺寸和参考图后重新制作，不自动重试'],
  ['model_or_endpoint_not_found', '检查图片渠道的模型和接口地址，不自动重试'],
  ['provider_service_error', CHECK_RECORD],
  ['timeout', CHECK_RECORD],
  ['network_unknown', CHECK_RECORD],
  ['response_parse_error', CHECK_RECORD],
]);

const NAMED_SIZES = new Map([
  ['1K', '1024x1024'],
  ['1.5K', '1536x1536'],
  ['2K', '2048x2048'],
]);

export const CATEGORIES = new Map<number, [category: string, label: string]>([
  [400, ['invalid_parameter', '参数错误']],
  [401, ['authentication_failed', '密钥无效']],
  [403, ['permission_denied', '没有权限']],
  [404, ['model_or_endpoint_not_found', '模型或接口不存在']],
  [422, ['invalid_parameter', '参数错误']],
  [429, ['rate_limited', '请求过于频繁']],
]);

/** All that helps to understand why a service gave no image. It contains no secret, so it can be stored and shown. */
export function recordProviderDiagnostic(
  { id, profile }: DiagnosedPlan,
  slot: DiagnosedSlot,
  failure: ProviderFailure,
): ProviderDiagnostic {
  const { attempt, width, height } = slot;
  const { category, secrets, response_text, response_hash, parser_error } = failure;
  const field = (value: unknown, most: number) => safeProviderField(value, most, secrets);
  const optional = (value: unknown, most: number) => (value == null ? null : field(value, most));
  const endpoint = new URL(`${profile.base_url}${ARK.imagesPath}`);
  const { prompt_budget } = capabilityFor(profile.protocol);
  const inputs = (attempt?.input_images ?? []).map(({ asset_id, role }) => ({ asset_id, role }));
  return {
    version: 1,
    at: new Date().toISOString(),
    plan_id: id,
    slot_id: slot.id,
    attempt_id: attempt?.id ?? null,
    profile_id: profile.id,
    provider: profile.protocol,
    model_id: profile.model,
    endpoint_host: endpoint.host,
    endpoint_path: endpoint.pathname,
    http_status: failure.http_status ?? null,
    provider_request_id: field(slot.provider_request_id || failure.provider_request_id, 200),
    provider_code: optional(failure.provider_code, 200),
    provider_message:
      failure.provider_message == null ? null : sanitizeProviderText(failure.provider_message, secrets),
    category: field(category || 'unknown', 80),
    category_label: field(failure.category_label || category || '原因未知', 200),
    next_action: failure.next_action || NEXT_ACTIONS.get(category ?? '') || CHECK_RECORD,
    request_body_hash: attempt?.body_hash ?? null,
    prompt_length: slot.prompt_bundle?.prompt?.length ?? null,
    prompt_budget: {
      recommended_zh_chars: prompt_budget?.recommended_zh_chars ?? null,
      recommended_en_words: prompt_budget?.recommended_en_words ?? null,
      hard_max_chars: prompt_budget?.hard_max_chars ?? null,
    },
    ...requestedSize(slot, failure.body),
    aspect_ratio: width && height ? Number((width / height).toFixed(6)) : null,
    reference_image_count: inputs.length,
    reference_binding_digest: writtenDigest(inputs),
    retry_semantics: field(failure.retry_semantics || 'no_automatic_retry', 120),
    result_state: field(failure.result_state || 'unknown', 80),
    content_type: optional(failure.content_type, 160),
    ...(response_text !== undefined && { response_text: sanitizeProviderText(response_text, secrets) }),
    ...(response_hash !== undefined && { response_hash }),
    ...(parser_error !== undefined && { parser_error: field(parser_error, 500) }),
  };
}

function requestedSize(slot: DiagnosedSlot, body?: ProviderFailure['body']) {
  const size = body?.size ?? slot.size ?? '';
  const [width, height] = (NAMED_SIZES.get(size) ?? size).split('x').map(Number);
  return { width: width || slot.width || null, height: height || slot.height || null };
}

/** What the status of an answer means. Without one, the connection was lost. */
export function providerCategory(status: number | undefined): [category: string, label: string] {
  if (status === undefined) return ['network_unknown', '没有收到答复'];
  if (status >= 500) return ['provider_service_error', '图片服务出错'];
  return CATEGORIES.get(status) ?? ['provider_rejected', '图片服务拒绝了请求'];
}
