import type { ListingJob, ProductView } from '../../contract/products/listing-jobs.ts';
import { type AcceptedReceipt, isOpenOrder, type ProductionRequest } from '../../contract/products/orders.ts';
import { keepsImages } from '../../contract/products/plan.ts';
import type { ImageLayers } from '../../contract/products/preparation.ts';
import { currentPlan } from '../../images/plans/planned-product.ts';
import { list } from '../../images/plans/sop-image-plan-library/index.ts';
import { leftOutImages } from '../../images/plans/sop-image-workbench/index.ts';
import { isConfirmed } from '../plan/confirmed-draft.ts';
import { presentRequest } from './files/job-files.ts';
import { hasAcceptedSet } from './oneclick/accepted-set.ts';
import { hasWaitingImages } from './orders/open-and-claim.ts';
import { effectiveDigest, type InputDigests, inputDigests, madeImages } from './outdated-results.ts';
import { planView } from './plan-stage/plan-view.ts';
import { shownOptions } from './product-basics/lapsed-store-check.ts';
import { readinessIssues } from './readiness.ts';
import type { Preparation, ProductDraft, ProductJob } from './record.ts';
import { readDraft, type Services } from './work.ts';

/** A product as it is read: its job with the draft, and what is still missing. Nothing is stored. */
export async function viewProduct(
  services: Services,
  job: ProductJob,
  draft?: ProductDraft,
): Promise<ProductView> {
  const current = draft ?? (await readDraft(services, job));
  const { form, revision, assets } = current;
  const { preparation } = job;
  const { operation_plan: plan } = preparation;
  // The first four are shown otherwise than they are stored.
  const { requests: orders, options, confirmed, image_plans, ...others } = preparation;
  const digestOf = inputDigests(job, current);
  const images = imageOrder(preparation, digestOf);
  const entries = Object.entries(orders).map(
    ([id, request]) => [id, presentRequest(services.root, asOfNow(request, digestOf))] as const,
  );
  const requests = Object.fromEntries(entries);
  const shown: Preparation = { ...preparation, requests };
  if (plan?.adopted)
    shown.operation_plan = { ...plan, image_request_id: images?.id ?? plan.image_request_id };
  // The seller sees how far the listing's own images are as soon as the plan under review keeps them.
  const planned = imageLayers(preparation, images);
  const areOwn =
    keepsImages(currentPlan({ preparation })) ||
    // Those that were made with one click may be all that the seller wants.
    (planned.plan.count === 0 && (await hasAcceptedSet(services, job, current)));
  const image_layers = areOwn ? draftLayers(preparation, current) : planned;
  return {
    ...(job as ListingJob),
    form,
    revision,
    assets,
    preparation: {
      ...others,
      requests,
      options: shownOptions(options, form),
      confirmed: confirmed && isConfirmed(preparation, current) ? confirmed : null,
      image_plans: list(preparation),
      image_layers,
      ...planView({ ...job, preparation: shown }, current, image_layers),
      issues: readinessIssues(job, current, true, digestOf),
    },
  };
}

/** Nobody makes what was ordered for another listing. Only an action stores that. */
function asOfNow(request: ProductionRequest, digestOf: InputDigests): ProductionRequest {
  const isOutdated =
    isOpenOrder(request) &&
    ((request.state === 'pending' && hasWaitingImages(request)) ||
      effectiveDigest(request) !== digestOf(request.module));
  return isOutdated ? { ...request, state: 'stale' } : request;
}

/** The order for the product's images, as long as it is good for the product as it is now. */
function imageOrder(
  { operation_plan: plan, requests }: Preparation,
  digestOf: InputDigests,
): ProductionRequest | undefined {
  const current = Object.values(requests).filter(
    order =>
      order.module === 'images' && order.state !== 'stale' && effectiveDigest(order) === digestOf('images'),
  );
  return current.find(({ id }) => id === plan?.image_request_id) ?? current.at(-1);
}

function imageLayers(preparation: Preparation, order?: ProductionRequest): ImageLayers {
  const plan = currentPlan({ preparation });
  const due = (plan.images ?? []).length - leftOutImages(plan).length;
  const planned = order?.input.image_plan?.length ?? due;
  const accepted = order?.state === 'completed' ? acceptedImages(preparation.receipts, order) : 0;
  return layersOf(preparation, planned, accepted);
}

/** The images that a listing keeps are complete when buyers see the product, its details and each of its SKUs. */
function draftLayers(preparation: Preparation, draft: ProductDraft): ImageLayers {
  const images = madeImages(draft);
  const isComplete =
    images.some(({ category }) => category === 'main') &&
    images.some(({ category }) => category === 'detail') &&
    draft.form.skus.every(({ image }) => image);
  return layersOf(preparation, images.length, isComplete ? images.length : 0);
}

function layersOf(
  { operation_plan, confirmed }: Preparation,
  planned: number,
  accepted: number,
): ImageLayers {
  const sources = operation_plan?.adopted?.source_images ?? confirmed?.source_images ?? [];
  return {
    input: { state: sources.length > 0 ? 'confirmed' : 'empty', count: sources.length },
    plan: { state: planned > 0 ? 'planned' : 'missing', count: planned },
    output: { state: accepted > 0 ? 'accepted' : 'pending', count: accepted },
  };
}

/** None counts when images of the plan are missing. */
function acceptedImages(receipts: Record<string, AcceptedReceipt>, { id, input }: ProductionRequest): number {
  const images = Object.values(receipts)
    .filter(({ request_id }) => request_id === id)
    .flatMap(({ assets }) => assets)
    .filter(({ kind, visual_checked }) => kind !== 'qualification' && visual_checked);
  return Array.isArray(input.image_plan) && input.image_plan.length !== images.length ? 0 : images.length;
}
