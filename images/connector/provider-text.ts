import { HIDDEN, maskSecrets } from '../../contract/mask.ts';

const MARK = '[REDACTED]';
const LONGEST = 2000;

const ADDRESS = /https?:\/\/[^\s"'<>]+/gi;
/** What services repeat of a request, beside the secrets that are hidden everywhere. */
const OF_REQUEST =
  /((?:signature|credential|request[_-]?id)[\\"']*\s*[:=]\s*)(?:"[^"]*"|'[^']*'|[\\"']*[^\s,"'\\}]+)/gi;

/** What an image service has answered, so that it can be stored and shown. `secrets` are those of the request. */
export function sanitizeProviderText(value: unknown, secrets: readonly string[] = []): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value ?? '');
  const withoutKeys = secrets.filter(Boolean).reduce((text, secret) => text.replaceAll(secret, MARK), text);
  return maskSecrets(withoutKeys.replace(ADDRESS, hostAndPath))
    .replaceAll(HIDDEN, MARK)
    .replace(OF_REQUEST, `$1${MARK}`)
    .slice(0, LONGEST);
}

/** The same for a short value, such as a code. */
export function safeProviderField(value: unknown, most = 300, secrets: readonly string[] = []): string {
  return sanitizeProviderText(String(value ?? ''), secrets).slice(0, most);
}

/** Whatever else an address has can open what is behind it. */
function hostAndPath(address: string): string {
  const url = URL.parse(address);
  return url ? `${url.origin}${url.pathname}` : '[URL]';
}

const CATEGORIES = new Map<number, [category: string, label: string]>([
  [400, ['invalid_parameter', '参数错误']],
  [401, ['authentication_failed', '密钥无效']],
  [403, ['permission_denied', '没有权限']],
  [404, ['model_or_endpoint_not_found', '模型或接口不存在']],
  [422, ['invalid_parameter', '参数错误']],
  [429, ['rate_limited', '请求过于频繁']],
]);

/** What the status of an answer means. Without one, the connection was lost. */
export function providerCategory(status: number | undefined): [category: string, label: string] {
  if (status === undefined) return ['network_unknown', '没有收到答复'];
  if (status >= 500) return ['provider_service_error', '图片服务出错'];
  return CATEGORIES.get(status) ?? ['provider_rejected', '图片服务拒绝了请求'];
}
