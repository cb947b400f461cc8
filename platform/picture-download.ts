import { LARGEST_IMAGE } from '../contract/limits.ts';
import { sizeFault } from '../contract/products/photo-fault.ts';
import { readLimitedBody } from './limited-body.ts';
import { UnusableFile } from './photo.ts';

export interface PictureSource {
  /** The address that may be asked in place of this one. Undefined when none may. */
  secured(address: string): string | undefined;
  /** Ends the download early. */
  signal?: AbortSignal;
}

/**
 * The fault of a picture of which nobody knows whether it is there. The connection may be broken, or the site too busy or not
 * willing.
 */
export const NOT_FETCHED = '没有下载成功';

const TIME_LIMIT_MS = 60_000;
/** A site that has sent nothing for so long won't send the rest. */
const IDLE_LIMIT_MS = 20_000;
const MOST_REDIRECTS = 3;
const REDIRECTS = [301, 302, 303, 307, 308];
const GONE = [404, 410];

/**
 * Fetches a picture that a page has named. Each redirect is checked like the first address. Whether it is a picture, only
 * `readPhoto` shows. All failures are `UnusableFile`.
 */
export async function downloadPicture(address: string, source: PictureSource): Promise<Buffer> {
  const idle = new AbortController();
  const timer = setTimeout(() => idle.abort(), IDLE_LIMIT_MS);
  const limits = [idle.signal, AbortSignal.timeout(TIME_LIMIT_MS)];
  const signal = AbortSignal.any(source.signal ? [source.signal, ...limits] : limits);
  try {
    return await fetchPicture(address, { ...source, signal }, () => void timer.refresh());
  } finally {
    clearTimeout(timer);
  }
}

async function fetchPicture(
  address: string,
  { secured, signal }: PictureSource,
  progress: () => void,
): Promise<Buffer> {
  const fault = (text: string) => new UnusableFile('图片', text);
  const notFetched = () => {
    throw fault(NOT_FETCHED);
  };
  let next: string | null = address;
  for (let redirects = 0; next !== null && redirects <= MOST_REDIRECTS; redirects += 1) {
    const allowed = secured(next);
    if (!allowed) throw fault('不在商品网站上，没有下载');
    progress();
    const response = await fetch(allowed, { redirect: 'manual', signal }).catch(notFetched);
    if (response.ok) {
      const bytes = await readLimitedBody(response, LARGEST_IMAGE, progress).catch(notFetched);
      if (!bytes) throw fault(sizeFault(LARGEST_IMAGE + 1));
      return bytes.length > 0 ? bytes : notFetched();
    }
    await response.body?.cancel().catch(() => {});
    const { status, headers } = response;
    if (GONE.includes(status)) throw fault('已不在商品网站上');
    const location = REDIRECTS.includes(status) ? headers.get('location') : null;
    next = location && (URL.parse(location, allowed)?.href ?? null);
  }
  throw fault(NOT_FETCHED);
}
