import { createHmac } from 'node:crypto';
import { textDigest } from '../../../platform/digest.ts';

/** Who signs, for which service, and when. */
export interface Signer {
  algorithm: 'HMAC-SHA256' | 'TOS4-HMAC-SHA256';
  region: string;
  service: string;
  at: Date;
  keyId: string;
  secret: string;
}

interface UnsignedRequest {
  method: string;
  url: URL;
  /** Only those that are signed, with names in small letters. The host always is, too. */
  headers?: Record<string, string>;
  /** The digest of the body, or the text that stands for a body that isn't signed. */
  payload: string;
}

/** Signs a request for the visual API or the object storage. */
export function signRequest(
  signer: Signer,
  { method, url, headers = {}, payload }: UnsignedRequest,
): { signature: string; authorization: string } {
  const { algorithm, at, keyId, secret } = signer;
  const scope = scopeOf(signer);
  const signed = Object.entries({ ...headers, host: url.host }).toSorted(byName);
  const names = signed.map(([name]) => name).join(';');
  const canonical = [
    method,
    url.pathname,
    queryText(url.searchParams),
    ...signed.map(([name, value]) => `${name}:${value}`),
    '',
    names,
    payload,
  ];
  const text = [algorithm, timeText(at), scope, textDigest(canonical.join('\n'))].join('\n');
  const key = scope.split('/').reduce<string | Buffer>((last, part) => hmac(last, part).digest(), secret);
  const signature = hmac(key, text).digest('hex');
  return {
    signature,
    authorization: `${algorithm} Credential=${keyId}/${scope}, SignedHeaders=${names}, Signature=${signature}`,
  };
}

/** What a signature holds for. */
export function scopeOf({ at, region, service }: Signer): string {
  const [day] = timeText(at).split('T');
  return [day, region, service, 'request'].join('/');
}

/** Such as `20261230T120000Z`. */
export function timeText(at: Date): string {
  return at.toISOString().replaceAll(/[-:]|\.\d+/g, '');
}

/** Like `encodeURIComponent`, but these characters are encoded, too. Otherwise the signature would be wrong. */
export function encoded(text: string): string {
  return encodeURIComponent(text).replaceAll(
    /[!'()*]/g,
    char => `%${char.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

function queryText(query: URLSearchParams): string {
  return [...query]
    .toSorted(byName)
    .map(([name, value]) => `${encoded(name)}=${encoded(value)}`)
    .join('&');
}

function byName([one]: [string, string], [other]: [string, string]): number {
  return one < other ? -1 : 1;
}

function hmac(key: string | Buffer, text: string) {
  return createHmac('sha256', key).update(text);
}
