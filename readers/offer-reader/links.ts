import { isOnDomains, WHOLESALE } from '../../contract/service-addresses.ts';
import { refuse } from '../../platform/refusal.ts';

/** Pictures of offers are only fetched from here. */
export const IMAGE_HOSTS = [WHOLESALE.pictures];

/** The address of a page of the wholesale market. Many of its own links still begin with http. */
export function wholesaleURL(text: string): string {
  const url = URL.parse(text.trim());
  if (!url) throw refuse('请输入完整的1688链接', 400);
  if (url.protocol === 'http:') url.protocol = 'https:';
  if (!isOnDomains(url, [WHOLESALE.domain])) throw refuse('这不是1688的链接，请到1688复制链接', 400);
  return url.href;
}

/** The one address of an offer, whatever its link says besides. So links to the same offer can be told. */
export function offerURL(link: string): string {
  const id = offerIdOf(wholesaleURL(link));
  if (id === undefined) throw refuse('这不是1688商品详情链接，请打开商品页再复制链接', 400);
  return `https://${WHOLESALE.offerPages}/offer/${id}.html`;
}

/** Undefined for an address that isn't the page of an offer. */
export function offerIdOf(address: string): string | undefined {
  const url = URL.parse(address);
  if (url?.hostname !== WHOLESALE.offerPages || !isOnDomains(url, [WHOLESALE.domain])) return undefined;
  return /^\/offer\/(\d+)\.html$/.exec(url.pathname)?.[1];
}

/** The address of an offer's picture. */
export function imageURL(link: string): string {
  const url = URL.parse(link);
  if (!isOnDomains(url, IMAGE_HOSTS) || !IMAGE_HOSTS.includes(url.hostname))
    throw refuse('这不是1688商品图片', 400);
  return url.href;
}

/**
 * Whether the window may go there: to the market, and to where its buyers log in. Also with http, with which many of its
 * links begin.
 */
export function isOnWholesaleSites(address: string): boolean {
  const secure = URL.parse(address.replace(/^http:/, 'https:'));
  return isOnDomains(secure, [WHOLESALE.domain, ...WHOLESALE.loginDomains]);
}
