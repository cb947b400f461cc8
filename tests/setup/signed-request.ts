import { createHash, createHmac } from 'node:crypto';
import type { TakenRequest } from './image-service.ts';

/**
 * Whether the visual API or the object storage would accept a request's signature. It is computed again from what has
 * arrived: the signature of a link is in its address, any other in a header.
 */
export function isWellSigned({ method, url, headers, key, body }: TakenRequest, secret: string): boolean {
  const query = new URLSearchParams([...url.searchParams].sort());
  const signature = query.get('X-Tos-Signature') ?? partOf(key, 'Signature');
  query.delete('X-Tos-Signature');
  const isLink = !key;
  const algorithm = isLink ? query.get('X-Tos-Algorithm') : key.split(' ')[0];
  const [, ...scope] = (isLink ? String(query.get('X-Tos-Credential')) : partOf(key, 'Credential')).split(
    '/',
  );
  const names = isLink ? String(query.get('X-Tos-SignedHeaders')) : partOf(key, 'SignedHeaders');
  const time = query.get('X-Tos-Date') ?? headers['x-tos-date'] ?? headers['x-date'];
  const payload = algorithm === 'HMAC-SHA256' ? sha256(JSON.stringify(body)) : 'UNSIGNED-PAYLOAD';

  const lines = names.split(';').map(name => `${name}:${headers[name]}\n`);
  const canonical = `${method}\n${url.pathname}\n${query}\n${lines.join('')}\n${names}\n${payload}`;
  const text = `${algorithm}\n${time}\n${scope.join('/')}\n${sha256(canonical)}`;
  let by: string | Buffer = secret;
  for (const part of [...scope, text]) by = createHmac('sha256', by).update(part).digest();
  return signature === by.toString('hex');
}

function partOf(authorization: string, name: string): string {
  return new RegExp(`${name}=([^, ]+)`).exec(authorization)?.[1] ?? '';
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
