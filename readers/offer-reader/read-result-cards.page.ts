/*
 * Turns the cards of a results page into plain records. The function runs among the page's
 * elements with its helpers passed in as arguments, so its constants have to live in its body.
 * `resultCardsOf` gives the cards by offer number; most values are then matched in the one text
 * that `figuresIn` gives for a card, and one that isn't found becomes null.
 */
import type { SearchCard } from '../../contract/sourcing/offers.ts';
import type figures from './figures.page.ts';
import type resultCards from './find-result-cards.page.ts';
import type shipping from './shipping.page.ts';

interface Surroundings {
  /** The host of the pages of offers. */
  offerPages: string;
}

/** The offers that a page of results shows, each one once. */
export default function searchCards(
  { offerPages }: Surroundings,
  figuresIn: typeof figures,
  shippingIn: typeof shipping,
  resultCardsOf: typeof resultCards,
): SearchCard[] {
  const TITLES = '.title,.offer-title,.offer-title-row,.title-text';
  const MONEY = /[¥￥]\s*(\d+(?:\.\d{1,6})?)/;
  const LEADING_PRICE = /^[¥￥]?\s*(\d+(?:\.\d{1,6})?)/;
  const SALES = /(?:成交|销量|已售|售|全网)\s*\d[\d.万千+]*(?:\s*[件笔个卷])?/;
  const REPURCHASES = /回头率\s*\d+(?:\.\d+)?\s*%/;
  const ORIGIN = /发货地\s*(\S{2,12})/;
  const PROMISE = /(\d+)\s*小时\s*内?\s*发货/;

  const textOf = (element: Element | null) => (element?.textContent ?? '').replace(/\s+/g, ' ').trim();
  const amount = (digits: string | undefined) => (digits === undefined ? null : Number(digits));

  return Array.from(resultCardsOf({ offerPages }), ([id, { card, link }]) => {
    const text = figuresIn(card);
    const price = card.querySelector('.price-item');
    // A price element may lack the sign, so it is read from its start. Without the element only a
    // number behind ¥ counts: “成交200件 ¥12.5” gives 12.5.
    const [, digits] = (price ? LEADING_PRICE.exec(figuresIn(price)) : MONEY.exec(text)) ?? [];
    // “运费¥4起” names only the least fee and ends as null, while free shipping ends as 0.
    const shipping = shippingIn(text);
    const { x, y, width, height } = card.getBoundingClientRect();
    return {
      id,
      url: `https://${offerPages}/offer/${id}.html`,
      title: textOf(card.querySelector(TITLES)) || textOf(link) || null,
      list_price: amount(digits),
      shipping_fee: shipping?.isLeast ? null : amount(shipping?.fee),
      dropship: /一件代发|1件代发/.test(text) || null,
      sales: SALES.exec(text)?.[0].trim() ?? null,
      repurchase_rate: REPURCHASES.exec(text)?.[0] ?? null,
      origin: ORIGIN.exec(text)?.[1] ?? null,
      shipping_hours: amount(PROMISE.exec(text)?.[1]),
      rect: { x, y, width, height },
    };
  });
}
