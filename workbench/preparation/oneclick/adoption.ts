/*
 * Puts copies of a set's selected images into the product draft and records that in a receipt kept
 * by set id. The planned exchange is persisted before the draft changes, and the receipt takes its
 * place once the images are in. A repeated call therefore goes by these two records: a receipt
 * lets it skip the exchange, and a pending exchange lets it take up the one that was begun.
 * Marking the set as accepted and removing the copies come last, because they rely on the listing
 * being finished.
 */
import type { OneclickReceipt, PendingOneclickImages } from '../../../contract/images/oneclick-adoption.ts';
import { MOST_IMAGES } from '../../../contract/limits.ts';
import type { OperatedSet, SelectedImage } from '../../../images/oneclick/index.ts';
import { refuse } from '../../../platform/refusal.ts';
import { forgetCheck } from '../changes.ts';
import { draftMaterials } from '../orders/results/materials.ts';
import { holds, inputDigests, outcome } from '../outdated-results.ts';
import { followAcceptedImages } from '../planned-images.ts';
import { normalizedDraft, type Preparation, type ProductDraft, type ProductJob } from '../record.ts';
import type { Services, Work } from '../work.ts';
import { copyForListing, removeCopies } from './listing-copies.ts';
import {
  begunExchange,
  exchangeImages,
  mainImage,
  otherImages,
  replacedImages,
} from './replaced-main-images.ts';

/**
 * Puts the selected images into the product's listing, as its first main images. After an interruption, the next attempt
 * finds out from the draft what is left to do. Whatever else the seller has changed there since stays.
 */
export async function acceptSelection(
  work: Work,
  services: Services,
  { set_id, validated_selection = [] }: OperatedSet,
  input_digest: string,
): Promise<void> {
  const { preparation } = work.job;
  // A stored receipt means that the images are already in the listing, so a repeated call only
  // makes up for the marking below.
  const receipt =
    preparation.oneclick_main_receipts?.[set_id] ??
    (await putIntoListing(work, services, validated_selection, { set_id, input_digest }));
  if (receipt.completion_recorded) return;
  // Marked before the flag is persisted. If the program ends between the two, the next call marks
  // the set once more instead of leaving it unmarked.
  await services.oneclick.markAccepted(set_id);
  keepReceipt(preparation, { ...receipt, completion_recorded: true });
  await work.persist();
  await removeCopies(services.root, set_id);
}

async function putIntoListing(
  work: Work,
  services: Services,
  selection: SelectedImage[],
  set: Pick<OneclickReceipt, 'set_id' | 'input_digest'>,
): Promise<OneclickReceipt> {
  const { job, draft, persist } = work;
  const { id: job_id, builder_id, preparation } = job;
  const exchange = await beginExchange(work, services, selection, set.set_id);
  const { before, selected } = exchange;
  const after = await exchangeImages(services, job, draft, exchange);
  const others = otherImages(exchange, [before, draft]);
  // A refusal here leaves the pending exchange on record, so the next attempt starts from it.
  if (others(after) !== others(draft))
    throw refuse('放进图片时，商品的其他图片或SKU图也有变化，请核对后重试');
  // After an interruption, `before` can be older than `draft`. If other images have changed since
  // then, the orders keep the outcome they had.
  if (others(after) === others(before)) renewOrders(job, before, after);
  // The photos would come back otherwise.
  preparation.listed_photos = preparation.listed_photos?.filter(({ category }) => category !== 'main');
  const assets = selected.flatMap(image => mainImage(after, image) ?? []);
  const receipt = { ...set, job_id, builder_id, assets, at: new Date().toISOString() };
  // The receipt and the cleared pending exchange reach the disk with the one persist below, so a
  // later call doesn't find the exchange half recorded.
  keepReceipt(preparation, receipt);
  preparation.oneclick_main_pending = undefined;
  followAcceptedImages(job, after);
  forgetCheck(job);
  if (job.materials_directory)
    job.source_digest = services.materialsDigest(
      draftMaterials(services.root, after).map(({ material_relative: path, sha256 }) => ({ path, sha256 })),
    );
  await persist();
  return receipt;
}

/** Notes what is to happen before the draft changes. */
async function beginExchange(
  { job: { preparation }, draft, persist }: Work,
  { root }: Services,
  selection: SelectedImage[],
  set_id: string,
): Promise<PendingOneclickImages & { before: ProductDraft }> {
  if (draft.state !== 'editing') throw refuse('商品记录已经创建，不能再放进新的图片');
  const begun = begunExchange(preparation, draft);
  // Counting from the draft as it was before the first attempt keeps images which that attempt
  // already put in from counting twice towards the limit.
  const before = begun ? normalizedDraft(begun.before) : draft;
  if (before.assets.length + selection.length > MOST_IMAGES)
    throw refuse(`一个商品最多 ${MOST_IMAGES} 张图片，请先在商品填写页减少图片`);
  const earlier = preparation.oneclick_main_pending?.selected ?? [];
  const selected = await copyForListing(root, set_id, selection, earlier);
  const exchange = { set_id, before, selected, replaced: replacedImages(preparation, selected, begun) };
  preparation.oneclick_main_pending = exchange;
  await persist();
  return exchange;
}

/** Images that were accepted before are still those that were ordered. The listing only has some more now. */
function renewOrders(job: ProductJob, before: ProductDraft, after: ProductDraft): void {
  const digestOf = inputDigests(job, after);
  for (const order of Object.values(job.preparation.requests))
    if (order.module === 'images' && holds(order, before, digestOf)) order.outcome = outcome(after, 'images');
}

function keepReceipt(preparation: Preparation, receipt: OneclickReceipt): void {
  const { oneclick_main_receipts: receipts } = preparation;
  // Receipts of other sets stay. The same set's receipt is replaced, which is how
  // `completion_recorded` gets in.
  preparation.oneclick_main_receipts = { ...receipts, [receipt.set_id]: receipt };
  preparation.oneclick_main_receipt = receipt;
}
