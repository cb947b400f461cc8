import type { ImageProfile } from '../../contract/images/channels.ts';
import { ARK, JIMENG } from '../../contract/service-addresses.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';

/** The address of a channel as it is stored: without a "/" at the end. */
export function endpoint(url: unknown): string {
  const address = plainAddress(url);
  if (!address) throw refuse('图片接口需为无账号、参数的HTTPS地址');
  return address.href.replace(/\/+$/, '');
}

/**
 * Refuses a channel whose address isn't the official one of its protocol. Whoever sends a key asks here first: an edited
 * address must never learn it.
 */
export function requireOfficialHost({
  protocol,
  base_url,
}: Pick<ImageProfile, 'protocol' | 'base_url'>): URL {
  const address = plainAddress(base_url);
  const official = new URL(protocol === 'jimeng46_cv' ? JIMENG.address : ARK.address);
  if (address?.host === official.host) return address;
  throw new Refusal('图片渠道接口不是官方提供方地址，未提交生成请求', {
    code: 'BUILTIN_CHANNEL_UNAVAILABLE',
  });
}

/** Undefined when the address has more than a host and a path, or isn't encrypted. */
function plainAddress(url: unknown): URL | undefined {
  const address = URL.parse(String(url));
  const isPlain = address?.protocol === 'https:' && address.href === `${address.origin}${address.pathname}`;
  return isPlain ? address : undefined;
}
