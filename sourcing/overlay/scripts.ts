/*
 * Makes the source texts of functions that run in a page, out of reach of this module's variables.
 * Page modules and styles are read once, on import, and written into the opening script; the other
 * two scripts call the object it leaves on window.
 */
import { readFile } from 'node:fs/promises';
import { MOST_OFFERS_AT_ONCE } from '../../contract/limits.ts';
import { WHOLESALE } from '../../contract/service-addresses.ts';
import { pageScript } from '../../platform/page-script.ts';
import { RESULT_CARDS_SCRIPT } from '../../readers/offer-reader/index.ts';

/**
 * The names must stand in the order of the constants, or a part would get another's code.
 */
const [overlay, toolbar, filterPanel, offerLabels] = await Promise.all(
  ['overlay', 'toolbar', 'filter-panel', 'offer-ticks-and-labels'].map(name =>
    pageScript(new URL(`${name}.page.ts`, import.meta.url)),
  ),
);
const styles = await readFile(new URL('overlay.css', import.meta.url), 'utf8');

/** Adds the overlay to a page. Its argument are the filters. */
export const OPEN_SCRIPT = `filters => (${overlay})(
  { ...${JSON.stringify({ ...WHOLESALE, styles, mostTicked: MOST_OFFERS_AT_ONCE })}, filters },
  { toolbar: ${toolbar}, filterPanel: ${filterPanel}, offerLabels: ${offerLabels}, resultCards: ${RESULT_CARDS_SCRIPT} },
)`;
/** Null where there is no overlay yet. */
export const LOOK_SCRIPT = 'news => window.sourcingOverlay?.look(news) ?? null';
export const LABEL_SCRIPT = 'labels => window.sourcingOverlay?.label(labels)';
