import { isOnDomains, MARKETPLACE, WHOLESALE } from '../contract/service-addresses.ts';
import { refuse } from '../platform/refusal.ts';

/** Chinese text that follows without a space doesn't belong to a link, unless the link's next part comes behind it. */
const LINKS = /https?:\/\/(?:[^\s<>"'\u{80}-\u{10FFFF}]|\p{Script=Han}+(?=&))+/gu;
const PUNCTUATION_BEHIND = /(?<=[\w=/-])[^\w=/-]+$/;

/**
 * The address of a page of the marketplace, the only pages that the window with the seller's login may open. The strict
 * form is for what the seller pastes: it finds the link in a share text, and takes only links to products.
 */
export function platformURL(text: string, strict = false): string {
  const url = URL.parse(strict ? onlyLink(text) : text);
  if (!url) throw refuse('请输入完整的拼多多商品链接', 400);
  if (strict && isOnDomains(url, [WHOLESALE.domain]))
    throw refuse('这是1688的链接，请到“1688选品”打开这款商品', 400);
  if (!isOnDomains(url, MARKETPLACE.domains))
    throw refuse('这不是拼多多的链接，请到拼多多商品页复制链接', 400);
  if (strict && !isProduct(url)) throw refuse('这不是商品链接，请打开商品页再复制链接', 400);
  return url.href;
}

function onlyLink(text: string): string {
  const links = new Set(text.match(LINKS)?.map(link => link.replace(PUNCTUATION_BEHIND, '')));
  const [link] = links;
  if (link === undefined || links.size > 1)
    throw refuse('请粘贴一个商品链接，可包含手机APP分享文案；多个链接请分别读取', 400);
  return link.replaceAll('&amp;', '&');
}

function isProduct({ hostname, pathname, searchParams }: URL): boolean {
  const { productPages, couponPath } = MARKETPLACE;
  const hasId = searchParams.has('goods_id');
  return (
    (/goods\d*\.html$/.test(pathname) && (hasId || searchParams.has('ps'))) ||
    (hostname === productPages.host &&
      pathname.startsWith(productPages.path) &&
      /^\d+$/.test(searchParams.get('goods_id') ?? '')) ||
    (pathname === couponPath && hasId) ||
    (pathname === '/t/' && searchParams.has('code'))
  );
}
