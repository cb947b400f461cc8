import { HIDDEN, maskSecrets } from '../../contract/mask-secrets.ts';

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
