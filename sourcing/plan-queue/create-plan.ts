/*
 * Turns a queued preview into a product, and in a second call has its plan generated. The pictures
 * are handed over first, because the product file refers to them by their new names. That file is
 * created and checked, and the check yields the token with which the plan is started. `proceed` is
 * awaited before the check and before the start, so when it rejects, the step after it doesn't
 * happen.
 */
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { QueuedPreview, RunPhase } from '../../contract/sourcing/records.ts';
import { refuse } from '../../platform/refusal.ts';
import { templateRows } from '../packs.ts';
import { templateFacts } from '../product-facts.ts';
import { initialName } from '../product-name.ts';
import { handOverPictures } from './hand-over-photos.ts';
import { DIRECTION, SKU_GUIDE } from './model-instructions.ts';
import { requestId } from './request-id.ts';
import type { PlanSurroundings } from './surroundings.ts';

/** The images of an offer's plan are designed like those of a product that the seller has entered. */
const MODE = { product_plan_mode: true, unified_image_system: true, image_content_version: 2 } as const;

/** Creates the product. `proceed` is called before each step. */
export async function createPlan(
  surroundings: PlanSurroundings,
  preview: QueuedPreview,
  proceed: (phase: RunPhase, notes?: Partial<QueuedPreview>) => Promise<unknown>,
): Promise<ProductView> {
  const { invoke } = surroundings;
  const { source, title, image_mode, category_path } = preview;
  const rows = templateRows(preview);
  const pictures = await handOverPictures(surroundings, preview);
  // Leads from the offer's file to the name in the product, such as from `0.png` to `主图1.png`.
  const names = new Map(pictures.map(({ file, name }) => [file, name]));
  const name = initialName(source);
  const isReference = image_mode === 'reference';
  // A SKU whose picture wasn't handed over gets an empty name instead of one that the product
  // doesn't have.
  const file = await invoke('sourcing1688.template_create', {
    offer_id: source.id ?? '',
    source_url: source.url,
    title: title ?? '',
    name,
    ...templateFacts(preview),
    skus: rows.map(row => ({ ...row, image_name: names.get(row.image_name) ?? '' })),
    images: pictures.map(({ name, kind }) => ({ name, kind: isReference ? 'reference' : kind })),
    category_path,
  });

  await proceed('template_check');
  const { valid, token } = await invoke('sop.product_template_preview', file);
  if (!valid) throw refuse('商品资料格式未通过检查，请打开预览修改');

  await proceed('plan_create', { queue_template_rows: rows });
  // The photos were handed over under this same request id.
  return invoke('sop.plan_start', {
    request_id: requestId(preview),
    name,
    template_token: token,
    materials: '',
    content: DIRECTION,
    image_plan_start: 'system_default',
    ...MODE,
    image_system_version: 2,
    attachments: pictures.map(({ name, sha256, role }) => ({ name, sha256, role, manual_override: true })),
  });
}

/** Has the plan generated. From here on, it may be paid. */
export function generate({ invoke }: PlanSurroundings, product: ProductView): Promise<ProductView> {
  // The revisions come from the product that is passed in, so an outdated view sends outdated
  // ones.
  const { id, revision, preparation } = product;
  return invoke('sop.preparation_plan_generate', {
    id,
    revision,
    preparation_revision: preparation.revision,
    content: `${DIRECTION}。${SKU_GUIDE}`,
    scope: 'full',
    ...MODE,
  });
}
