import { isRecord } from '../../contract/payload.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { Goods } from '../../contract/products/marketplace-product.ts';
import type { Desktop } from '../../platform/desktop/index.ts';
import { readJson } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import { create as createReferences } from '../../readers/product-reference.ts';
import { create } from '../../workbench/preparation/sop-product-entry.ts';
import type { ListingJobService, WorkbenchAnswers } from '../collaborators.ts';
import type { Router } from '../router/index.ts';
import { jobId } from './index.ts';

/** A file that describes a whole plan. Any other is the source of a product's SKUs. */
const PLAN_INPUT = 'product-plan-input-v1';
const LARGEST_INPUT = 1024 * 1024;
const NO_SOURCE = '请打开“新建商品方案”，选择飞书商品或直接提供资料';

/** What the seller looks at before a product is created, and its creation. */
export const productEntryCommands = {
  'sop.product_sources': (request, { entry }) => entry.source(request),
  'sop.product_template_preview': (file, { entry }) => entry.templatePreview(file),
  'sop.product_photo': (part, { entry }) => entry.takePhoto(part),
  'sop.product_reference_preview': (request, { entry }) => entry.referencePreview(request),
  'sop.plan_start': (request, { entry }) => entry.start(request),
  'sop.product_entry': enterProduct,
} satisfies Partial<WorkbenchAnswers>;

interface Surroundings {
  root: string;
  invoke: Router['invoke'];
  jobs: Pick<ListingJobService, 'startPlan'>;
  /** Reads the page of another product, with its reviews. */
  readReference(url: string): Promise<Goods>;
}

/** Keeps the previews, so that a product starts from exactly what the seller has seen. */
export function openProductEntry({ root, invoke, jobs, readReference }: Surroundings) {
  const references = createReferences(readReference);
  const entry = create({ root, invoke, startPlan: jobs.startPlan, references });
  return { ...entry, referencePreview: references.preview };
}

/** Opens a product, or starts one from a file. Only the seller chooses files: a page can't name them. */
export async function enterProduct(
  { id, content, legacy_import }: { id?: string; content?: string; legacy_import?: boolean },
  { jobs, desktop }: Pick<Surroundings, 'jobs'> & { desktop: Pick<Desktop, 'chooseFiles'> },
): Promise<ProductView | null> {
  if (id) return jobs.startPlan({ id: jobId(id) });
  if (!legacy_import) throw refuse(NO_SOURCE);
  const chosen = await desktop.chooseFiles({
    title: '选择本款商品来源快照或经营方案输入资料',
    filters: [{ name: '商品来源或方案资料', extensions: ['json'] }],
  });
  const source_path = chosen?.[0];
  if (!source_path) return null;
  const file = await readJson(source_path, { limit: LARGEST_INPUT });
  const input = isRecord(file) && file.kind === PLAN_INPUT ? file : { source_path };
  if (!input.source_path) throw refuse(NO_SOURCE);
  return jobs.startPlan({ ...input, ...(content && { content }) });
}
