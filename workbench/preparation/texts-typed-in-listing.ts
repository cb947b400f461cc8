import { isDeepStrictEqual } from 'node:util';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { areOfSkus, skuValues } from '../../contract/skus/original-texts.ts';
import { values } from '../../contract/skus/sop-sku-limits.ts';
import type { SkuValues } from '../../contract/skus/texts.ts';
import { adoptedTexts, currentPlan } from '../../images/plans/planned-product.ts';
import { copyRecord } from '../../platform/copy-record.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { adoptSkuTexts, noteAdopted } from './adopted-texts.ts';
import type { Preparation, ProductDraft, ProductJob } from './record.ts';
import { judgeTitle } from './title-check.ts';
import type { Services, Work } from './work.ts';

/** Notes the texts that the draft has now. What differs from them later was typed in the listing builder. */
export function noteListed(preparation: Preparation, form: DraftForm): void {
  preparation.listed_texts = listedTexts(form);
}

function listedTexts(form: DraftForm): NonNullable<Preparation['listed_texts']> {
  const { title = '', description = '' } = form;
  return { title, description, skus: values(form) };
}

/** The job as an action on it would find it. Only an action stores what the seller has typed. */
export async function withListing(
  services: Services,
  job: ProductJob,
  draft: ProductDraft,
): Promise<ProductJob> {
  const { listed_texts } = job.preparation;
  if (!listed_texts || isDeepStrictEqual(listed_texts, listedTexts(draft.form))) return job;
  const copy = copyRecord(job);
  await followListing(services, { job: copy, draft });
  return copy;
}

/**
 * What the seller has typed in the listing builder takes the place of the text that was adopted before. Otherwise the next
 * adoption would bring the earlier one back.
 */
export async function followListing(
  services: Services,
  { job: { preparation }, draft }: Pick<Work, 'job' | 'draft'>,
): Promise<void> {
  const { form } = draft;
  const { listed_texts: before, operation_plan } = preparation;
  noteListed(preparation, form);
  if (!before || isDeepStrictEqual(before, preparation.listed_texts)) return;
  // The program ended after a plan's texts were saved, and before that was noted.
  if (operation_plan?.filled_draft?.filled_digest === canonicalDigest(form)) return;
  const known = { ...currentPlan({ preparation }), ...adoptedTexts(preparation) };
  for (const skill of ['title', 'description'] as const) {
    const value = form[skill];
    if (!known[skill] || !value?.trim() || value === before[skill] || value === known[skill]) continue;
    // Nobody can judge the title any more when the seller has typed on meanwhile.
    const title_rule =
      skill === 'title' ? await judgeTitle(services, draft, value).catch(() => undefined) : undefined;
    noteAdopted(preparation, [{ skill, value, source: 'manual' }], title_rule);
  }
  followSkuTexts(preparation, before.skus, form, known.sku_copy);
}

function followSkuTexts(
  preparation: Preparation,
  before: SkuValues[],
  form: DraftForm,
  known: SkuValues[] = [],
): void {
  const texts = preparation.copy_skills?.sku_copy?.adopted?.value;
  const hasSameSkus = !texts || areOfSkus(texts, form);
  const isTyped = (row: SkuValues) => {
    const [earlier, adopted] = [before, known].map(rows => rows.find(({ id }) => id === row.id));
    return adopted && !isDeepStrictEqual(row, earlier) && !isDeepStrictEqual(row, skuValues(adopted));
  };
  if (hasSameSkus && !values(form).some(isTyped)) return;
  adoptSkuTexts(preparation, before, form);
}
