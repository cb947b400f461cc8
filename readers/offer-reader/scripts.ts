import { WHOLESALE } from '../../contract/service-addresses.ts';
import { pageScript } from '../../platform/page-script.ts';

/** Finds the cards of a page of results. It needs the argument `WHOLESALE`, and what it finds stays in the page. */
export const RESULT_CARDS_SCRIPT = await pageScript(new URL('./find-result-cards.page.ts', import.meta.url));
/** Reads an offer from its page. It has to run among the page's own variables. */
export const EXTRACT_SCRIPT = await onWholesale('offer.page.ts');
/** Reads the offers that a page of results shows. */
export const SEARCH_SCRIPT = await onWholesale('read-result-cards.page.ts');
/** Tells what the seller has to do in a page, and what it is made of. */
export const DIAGNOSTIC_SCRIPT = await onWholesale('login-signs.page.ts');
/** Copies what a page says about its offer. */
export const EXPORT_SCRIPT = await onWholesale('offer-copy.page.ts');
/** Shows the next part of an offer's page. */
export const SCROLL_SCRIPT = await pageScript(new URL('scroll.page.ts', import.meta.url));

/** All that the script uses is part of it: whoever runs it needs no argument. */
async function onWholesale(module: string): Promise<string> {
  const script = await pageScript(new URL(module, import.meta.url));
  const figuresIn = await pageScript(new URL('figures.page.ts', import.meta.url));
  const shippingIn = await pageScript(new URL('shipping.page.ts', import.meta.url));
  return `() => (${script})(${JSON.stringify(WHOLESALE)}, ${figuresIn}, ${shippingIn}, ${RESULT_CARDS_SCRIPT})`;
}
