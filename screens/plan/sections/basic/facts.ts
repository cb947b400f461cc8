import type { DraftAttribute } from '../../../../contract/drafts.ts';
import type { PlannedJob } from '../../open-product/index.ts';

/** The fact that only repeats the product's name. */
export const PRODUCT_NAME = 'product-name';

/** The fact with all that the seller has written about the product. */
const WHOLE_TEXT = 'material-text';

/** Confirmed facts that can be the value of an attribute. */
export function knownProperties({ preparation }: PlannedJob): DraftAttribute[] {
  return (preparation.facts ?? [])
    .filter(({ id, status, matrix }) => {
      return status === 'confirmed' && !matrix && id !== PRODUCT_NAME && id !== WHOLE_TEXT;
    })
    .map(({ field, value }) => ({ name: field, value }));
}
