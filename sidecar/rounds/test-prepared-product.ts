/*
 * Lets the workbench's own `capture` make the capture. The job of a bound test product is altered
 * to belong to the given draft, with its ids, facts, title and SKU texts, and is then confirmed
 * again.
 */
import type { SellingPoint } from '../../contract/images/planned-image.ts';
import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import type { SourceCapture } from '../../contract/rounds/frozen-source.ts';
import { capture } from '../../workbench/rounds/multi-link-freeze-source.ts';
import { confirmAgain, testBoundProduct } from '../../workbench/rounds/test-bound-product.ts';

/** What the host lends of a listing whose seller has confirmed these facts. */
export function captureOf(
  draft: Draft,
  told: Record<string, string>,
  selling_points: SellingPoint[] = [],
): SourceCapture {
  const { job } = testBoundProduct();
  const { form, steps } = draft;
  const facts = Object.entries(told).map(
    ([field, value]): ProductFact => ({
      id: field,
      field,
      value,
      source: '商品资料模板',
      status: 'confirmed',
    }),
  );
  // The draft's own texts count as the adopted ones, with no facts behind them.
  const sku_copy = form.skus?.map(({ id, value1, value2 }) => ({ id, value1, value2, fact_ids: [] }));
  const { operation_plan: plan } = job.preparation ?? {};
  const adopted = { ...plan?.adopted, title: form.title, selling_points, sku_copy };
  const bound = {
    ...job,
    builder_id: draft.id,
    record_id: steps?.product?.id,
    preparation: { ...job.preparation, facts, operation_plan: { ...plan, adopted } },
  };
  // Comes after all changes to the job and before `capture`, which gets the same `bound` object.
  confirmAgain({ job: bound, draft });
  return capture(bound, draft);
}

/** Only a product whose title the stores take can be prepared. */
export function wholeTitle(title: string): string {
  // The filler is repeated and cut to fit: a title two characters short gets "可送". One that is
  // long enough stays as it is.
  return title.padEnd(TITLE_LENGTH, '可送礼');
}
