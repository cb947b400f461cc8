import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { COPY_SKILLS } from '../../../contract/products/listing-texts.ts';
import type {
  OrderedPlan,
  OrderedProduct,
  ProductionInput,
  ProductionModule,
  ProductionRequest,
  ProductionRequirements,
} from '../../../contract/products/orders.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { imageSnapshots } from '../../../images/design/photos/sop-source-images.ts';
import { VERSION } from '../../../images/design/sop-image-prompt-orchestrator/index.ts';
import { createRegistry, storeIds } from '../../../images/local/sop-store-style.ts';
import { requirement } from '../../../images/plans/sop-image-lineage.ts';
import { orderableImages } from '../../../images/plans/sop-image-workbench/index.ts';
import { attachmentPath, jobFolder } from '../files/job-files.ts';
import { photosForImages } from '../files/photos-for-images.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';
import { withoutAbsent } from '../skus/removed-skus.ts';

/** What each result of a product must be like. */
const REQUIREMENTS: ProductionRequirements = {
  main: '每张1024×1024；没有图片计划时共10张',
  detail: '1至15张，每张750×1000',
  sku: '每个SKU映射1024×1024',
  title: '30字',
  publication_authorized: false,
};

type ImageInput = WithFields<
  ProductionInput,
  'source_images' | 'product_anchor_images' | 'style_reference_images' | 'lineage_requirement'
>;

/** The parts of an adopted plan that the images of each content version are made from. */
const PLANNED_CONTENT: Record<number, (keyof ProductPlan)[]> = {
  2: ['style_references', 'image_support', 'detail_plan', 'selling_points'],
  3: [
    'style_references',
    'count_contract',
    'design_qa_version',
    'detail_plan',
    'image_support',
    'visual_dna',
    'director',
    'selling_points',
  ],
};

/** The product as it is now, for the producer of an order. Later changes don't reach it. */
export function frozenInput(
  root: string,
  job: ProductJob,
  { form }: ProductDraft,
  module: ProductionModule,
): ProductionInput {
  const { preparation } = job;
  const folder = jobFolder(root, job.id);
  const { name, source, direction, options, pricing, qualification } = preparation;
  // The listing builder's page may have removed SKUs.
  const facts = withoutAbsent(preparation.facts, form.skus);
  const attachments = preparation.attachments.map(
    (attachment): Attachment => ({ ...attachment, path: attachmentPath(folder, attachment) }),
  );
  const product: OrderedProduct = {
    name,
    source,
    direction,
    facts,
    options,
    pricing,
    qualification,
    form,
    attachments,
  };
  if (module !== 'images') return structuredClone(product);
  const plan = preparation.operation_plan?.adopted;
  // The seller may have moved the project folder since the plan was adopted.
  const places = new Map(attachments.map(({ asset_id, id, path }) => [asset_id || id, path]));
  const source_images = photosForImages(root, job).map((photo): SourceImage => {
    return { ...photo, path: places.get(photo.asset_id) ?? photo.path };
  });
  const input: ImageInput = {
    ...product,
    ...(plan && plannedInput(preparation, plan)),
    ...(plan && adoptedStyles(root, form, plan)),
    source_images,
    ...imageSnapshots(source_images),
    lineage_requirement: requirement({ source_images }),
  };
  return structuredClone(input);
}

/**
 * What is left of an order's input when its result was accepted or it is stale. A product would grow with each change
 * otherwise. Accepted images are still compared with what they were made from, and stale ones can be ordered again.
 */
export function remainingInput({ module, state, input }: ProductionRequest): ProductionInput {
  if (module !== 'images') return {};
  if (state !== 'stale') return input;
  const { name, facts, source_images } = input;
  return { name, facts: facts?.filter(({ matrix }) => !matrix), source_images };
}

export function requirementsFor(
  { operation_plan }: Preparation,
  module: ProductionModule,
): ProductionRequirements {
  const isPlanned = module === 'images' && operation_plan?.adopted;
  return { ...REQUIREMENTS, detail: isPlanned ? '按已采用计划逐张校验详情图尺寸' : REQUIREMENTS.detail };
}

function plannedInput({ revision, copy_skills }: Preparation, adopted: ProductPlan): OrderedPlan {
  const plan = orderableImages(adopted);
  const { images, image_system_version, image_content_version } = plan;
  const fields = PLANNED_CONTENT[Number(image_content_version)];
  return {
    image_plan: images,
    image_system_version,
    image_content_version: fields && image_content_version,
    ...Object.fromEntries(fields?.map(field => [field, plan[field]]) ?? []),
    publication_authorized: false,
    prompt_orchestrator_version: VERSION,
    copy_content_pool: {
      version: 1,
      source_revision: revision,
      skills: Object.fromEntries(COPY_SKILLS.map(skill => [skill, copy_skills?.[skill]?.adopted ?? null])),
    },
  };
}

/** Templates draw images in the style of their stores. Fails when the product goes to other stores than it was adopted for. */
function adoptedStyles(
  root: string,
  form: DraftForm,
  { style_profiles, image_content_version }: ProductPlan,
): ProductionInput {
  if (!style_profiles || image_content_version === 3) return {};
  return { style_profiles: createRegistry({ root }).resolve(storeIds(form), style_profiles) };
}
