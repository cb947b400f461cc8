import { isDeepStrictEqual } from 'node:util';
import type { DraftForm } from '../../contract/drafts.ts';
import type { SkuValues } from '../../contract/sku-copy.ts';
import { skuValues } from '../../contract/sku-texts.ts';
import { values } from '../../contract/sop-sku-limits.ts';
import { adoptedTexts, currentPlan } from '../../images/plans/planned-product.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { withoutTyped } from '../sources/sop-sku-copy/index.ts';
import { adoptSkuTexts, noteAdopted } from './adopted-copy.ts';
import type { Preparation } from './record.ts';

/** Notes the texts that the draft has now. What differs from them later was typed in the listing builder. */
export function noteListed(preparation: Preparation, form: DraftForm): void {
  const { title = '', description = '' } = form;
  preparation.listed_texts = { title, description, skus: values(form) };
}

/**
 * What the seller has typed in the listing builder takes the place of the text that was adopted before. Otherwise the next
 * adoption would bring the earlier one back.
 */
export function followListing(preparation: Preparation, form: DraftForm): void {
  const { listed_texts: before, operation_plan } = preparation;
  noteListed(preparation, form);
  if (!before || isDeepStrictEqual(before, preparation.listed_texts)) return;
  // The program ended after a plan's texts were saved, and before that was noted.
  if (operation_plan?.filled_draft?.filled_digest === canonicalDigest(form)) return;
  const known = { ...currentPlan({ preparation }), ...adoptedTexts(preparation) };
  for (const skill of ['title', 'description'] as const) {
    const value = form[skill];
    if (known[skill] && value?.trim() && value !== before[skill] && value !== known[skill])
      noteAdopted(preparation, [{ skill, value, source: 'manual' }], undefined);
  }
  followSkuTexts(preparation, before.skus, form, known.sku_copy);
}

function followSkuTexts(
  preparation: Preparation,
  before: SkuValues[],
  form: DraftForm,
  known: SkuValues[] = [],
): void {
  const { sku_copy } = preparation;
  const isTyped = (row: SkuValues) => {
    const [earlier, adopted] = [before, known].map(rows => rows.find(({ id }) => id === row.id));
    return adopted && !isDeepStrictEqual(row, earlier) && !isDeepStrictEqual(row, skuValues(adopted));
  };
  if (!values(form).some(isTyped)) return;
  if (sku_copy?.display) sku_copy.display = withoutTyped(sku_copy.display, before, values(form));
  adoptSkuTexts(preparation, before, form);
}
