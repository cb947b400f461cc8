import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { OfferExtract, OfferGap } from '../../contract/sourcing/offers.ts';
import type { ForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { nullWhenChanged } from '../reading-window.ts';
import { checkedOffer } from './checked-offer.ts';
import { offerIdOf } from './links.ts';
import type { PageSigns } from './login-signs.ts';
import { DIAGNOSTIC_SCRIPT, EXTRACT_SCRIPT, SCROLL_SCRIPT } from './scripts.ts';

const LIMIT_MS = 30_000;
const STEP_MS = 200;
/** A page that hasn't changed for so long has told everything. */
const SETTLED_MS = 1000;
/** What nearly every offer has is waited for a little longer. */
const LATE_MS = 5000;
const EXPECTED: readonly OfferGap[] = ['title', 'skus', 'sku_matrix', 'primary_images', 'detail_images'];

/**
 * Reads the offer that the window shows. Its parts come one after the other, some only when they are scrolled into view.
 * Undefined when the page tells of no offer that could be sold.
 */
export async function readShownOffer(window: ForeignWindow, id: string): Promise<OfferExtract | undefined> {
  const begin = Date.now();
  let offer: OfferExtract | undefined;
  let changed = begin;
  let top: number | undefined;
  for (;;) {
    await refuseObstacles(window, id);
    const found = await readOnce(window);
    if (!isDeepStrictEqual(found, offer)) changed = Date.now();
    offer = found;
    const scrolled = await scroll(window, null);
    top ??= scrolled?.from;
    const isSettled = scrolled?.isAtEnd && Date.now() - changed > (isWhole(offer) ? SETTLED_MS : LATE_MS);
    if (isSettled || Date.now() - begin > LIMIT_MS) break;
    await pause(STEP_MS);
  }
  await scroll(window, top ?? 0);
  return offer?.id === id && offer.skus.length > 0 ? offer : undefined;
}

function isWhole(offer: OfferExtract | undefined): boolean {
  // Without a fee, a page still says something about it.
  if (!offer?.shipping_label || offer.missing.some(gap => EXPECTED.includes(gap))) return false;
  return offer.skus.every(({ price }) => price !== null);
}

/** What the seller has to do, or has done, in the window. Nothing here tries to do it for them. */
async function refuseObstacles(window: ForeignWindow, id: string): Promise<void> {
  const signs = await readSigns(window);
  if (signs?.challenge || signs?.login) {
    await window.show();
    throw refuse(
      signs.challenge ? '1688要求验证。请在1688窗口完成验证，再重新采集' : '请先在1688窗口登录，再重新采集',
    );
  }
  if (offerIdOf(await window.address()) !== id)
    throw refuse('1688窗口打开了别的页面，这个商品没有采集。请重新采集；打不开时，它可能已下架');
}

/** Null while the page goes to another one. */
export async function readSigns(window: ForeignWindow): Promise<PageSigns | null> {
  // The page can't reach the script, so the answer has this form.
  return (await window.run(DIAGNOSTIC_SCRIPT).catch(nullWhenChanged)) as PageSigns | null;
}

async function readOnce(window: ForeignWindow): Promise<OfferExtract | undefined> {
  try {
    return checkedOffer(await window.run(EXTRACT_SCRIPT, null, { inPage: true }));
  } catch (error) {
    if (error instanceof Refusal || window.closed) throw error;
    // The page has changed, or what it keeps about its offer has an unknown form.
    return undefined;
  }
}

async function scroll(window: ForeignWindow, to: number | null) {
  const scrolled = await window.run(SCROLL_SCRIPT, to).catch(nullWhenChanged);
  return scrolled as { from: number; isAtEnd: boolean } | null;
}
