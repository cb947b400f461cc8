import { isDeepStrictEqual } from 'node:util';
import type { ImageDraft, RefreshFailure } from '../../../contract/images/plan-draft.ts';
import { type DirectorBundle, type ImageSlot, isWaiting } from '../../../contract/images/planned-image.ts';
import { linesOf } from '../../../contract/images/texts.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import { plannedLines } from '../../design/sop-image-director/index.ts';
import { adoptedSellingPoints, factsOf, type PlannedProduct } from '../planned-product.ts';
import { bindSlots } from './build-draft.ts';
import { designSuite } from './designed-images.ts';
import { neededUpdates, type Update, withMark } from './outdated-images.ts';
import { usablePhotos } from './photos-in-plan.ts';
import { withOwnPhotos } from './photos-of-one-image.ts';
import { attachPromptBundles } from './prompt-digests.ts';
import { successors, type Wish } from './replacements.ts';
import { layOut } from './template-images.ts';
import { plannedText, typedTexts } from './typed-texts.ts';
import { isFinished } from './waiting-images.ts';

/** The images as they would be planned today, or why they can't be. */
interface FreshPlan extends Partial<Pick<DirectorBundle, 'visual_dna' | 'director'>> {
  images: ImageSlot[];
  obstacle?: string;
}

const NO_SUCCESSOR = '该槽位无法按当前资料安全重建。请补充资料，或删除这张图片';

/** Plans the images anew that need it. Those that can't be are reported with the reason, after the given `conflicts`. */
export function renewImages(
  product: PlannedProduct,
  draft: ImageDraft,
  conflicts: RefreshFailure[],
): ImageDraft {
  const { updates, plans, fresh } = plansFor(product, draft);
  const withOwnContents = ownContents(product, draft, fresh.images);
  const failures = [...conflicts];
  const changed: ImageSlot[] = [];
  const prompted: string[] = [];
  for (const slot of draft.images) {
    const { id } = slot;
    const update = updates.get(id);
    const plan = plans.get(id);
    if (!update) continue;
    if (update === 'plan' && !plan) {
      const reason = fresh.obstacle ?? NO_SUCCESSOR;
      if (!conflicts.some(({ slot_id }) => slot_id === id)) failures.push({ slot_id: id, reason });
      continue;
    }
    prompted.push(id);
    if (update === 'prompt' || !plan) continue;
    const renewed = withOwnContents(slot, plan);
    if (update === 'edit' || !isDeepStrictEqual(renewed, slot)) changed.push(renewed);
  }

  const bound = new Map(bindSlots(product, changed, draft).map(slot => [slot.id, slot]));
  const images = draft.images.map(slot => bound.get(slot.id) ?? slot);
  const { visual_dna = draft.visual_dna, director } = fresh;
  const hasNewMainPhoto = visual_dna?.anchor_asset_id !== draft.visual_dna?.anchor_asset_id;
  const renewed: ImageDraft = { ...draft, images };
  if (hasNewMainPhoto) {
    renewed.visual_dna = visual_dna;
    renewed.director = director;
  }
  return withReport(attachPromptBundles(renewed, product, prompted), failures, [...bound.keys()]);
}

/** Which update each image needs, and the plan that it is updated with: a fresh one, or its own. */
function plansFor(product: PlannedProduct, draft: ImageDraft) {
  // A removed image that shows nothing keeps nothing from the others.
  const all = [...draft.images, ...draft.deleted_images.filter(slot => !isWaiting(slot))];
  const updateOf = neededUpdates(product, draft);
  const updates = new Map(all.map(slot => [slot.id, updateOf(slot)]));
  const needsFresh = (slot: ImageSlot) => needsFreshPlan(slot, updates.get(slot.id));

  const fresh: FreshPlan = draft.images.some(needsFresh) ? planAgain(product, draft) : { images: [] };
  const plans = successors(all, slot => wishOf(slot, updates.get(slot.id)), fresh.images);

  const lead = giveLead(
    draft.images.filter(slot => !slot.manual && !isFinished(slot)),
    plans,
  );
  if (lead) updates.set(lead.id, 'plan');
  for (const slot of all) if (!needsFresh(slot)) plans.set(slot.id, slot);
  return { updates, plans, fresh };
}

/**
 * Only one image gives the main reason to buy. When a better one comes, it gets that, and the image that was to be filled
 * with it shows the reason before. Gives back the first of the two.
 */
function giveLead(images: ImageSlot[], plans: Map<string, ImageSlot>): ImageSlot | undefined {
  const isLead = (slot?: ImageSlot) => slot?.role === 'marketing_hero';
  const lead = images.find(isLead);
  const filled = images.find(slot => slot !== lead && isWaiting(slot) && isLead(plans.get(slot.id)));
  const before = lead && plans.get(lead.id);
  const better = filled && plans.get(filled.id);
  if (!before || !better) return undefined;
  plans.set(lead.id, better).set(filled.id, before);
  return lead;
}

/** A text that the seller has typed waits for its own fact, not for another plan. */
function needsFreshPlan({ manual }: ImageSlot, update?: Update): boolean {
  return update === 'plan' || (update === 'fill' && !manual);
}

function wishOf({ manual }: ImageSlot, update?: Update): Wish {
  if (manual) return 'own text';
  if (update === 'plan') return 'new';
  return update === 'fill' ? 'ready' : 'stay';
}

type ReportedDraft = WithFields<ImageDraft, 'stale_slot_ids' | 'refresh_failures' | 'refresh_summary'>;

/** Marks the images that couldn't be updated, and tells why. */
function withReport(draft: ImageDraft, failures: RefreshFailure[], changed: string[]): ReportedDraft {
  const stale_slot_ids = failures.map(({ slot_id }) => slot_id);
  const isKnown = changed.length === 0 && isDeepStrictEqual(failures, draft.refresh_failures ?? []);
  return {
    ...draft,
    images: draft.images.map(slot => withMark(slot, stale_slot_ids.includes(slot.id) && !isFinished(slot))),
    stale_slot_ids,
    refresh_failures: failures,
    refresh_summary: (isKnown && draft.refresh_summary) || {
      affected_slot_ids: [...changed, ...stale_slot_ids],
      failed: failures,
    },
  };
}

function planAgain(product: PlannedProduct, draft: ImageDraft): FreshPlan {
  try {
    if (!draft.material_selection.primary_asset_id) throw refuse('请先选择一张真实产品规划主图');
    const isDesigned = draft.image_system_version === 2;
    return isDesigned ? designSuite(product, draft) : layOut(product, draft);
  } catch (error) {
    if (error instanceof Refusal) return { images: [], obstacle: error.message };
    throw error;
  }
}

/** Puts what the seller has typed and chosen for an image on another plan of it. */
function ownContents(
  product: PlannedProduct,
  draft: ImageDraft,
  planned: ImageSlot[],
): (image: ImageSlot, plan: ImageSlot) => ImageSlot {
  const sources = usablePhotos(product, draft);
  const withText = typedTexts(product, sources);
  const withKeptText = keptTexts(product, planned, withText);
  return (image, plan) => {
    const { id, order, kind, manual, copy, manual_theme } = image;
    const own = withOwnPhotos(image, plan, sources);
    // A SKU that is called otherwise now shows that, whatever was typed on its image before.
    const isTyped = manual && (kind !== 'sku' || plannedText(image) === plannedText(plan));
    const renewed: ImageSlot = {
      ...(isTyped ? withText(copy, own) : withKeptText(image, own)),
      id,
      order,
    };
    if (plan.detail_plan_item_id) renewed.detail_plan_item_id = id;
    if (manual_theme) renewed.manual_theme = manual_theme;
    return renewed;
  };
}

/** A text that is still told stays, also when a plan of today has no room for it: the seller has seen it there. */
function keptTexts(
  product: PlannedProduct,
  planned: ImageSlot[],
  withText: ReturnType<typeof typedTexts>,
): (image: ImageSlot, plan: ImageSlot) => ImageSlot {
  const keysOf = ({ kind, copy }: ImageSlot) => linesOf(copy).map(line => `${kind} ${line}`);
  const shown = new Set(planned.flatMap(keysOf));
  // Earlier plans have cut some facts in other places.
  const told = new Set([
    ...adoptedSellingPoints(product).map(({ text }) => text),
    ...factsOf(product).flatMap(plannedLines),
  ]);
  const isTold = ({ recipe, copy }: ImageSlot) =>
    !recipe?.design || linesOf(copy).every(line => told.has(line));
  return (image, plan) => {
    const keys = keysOf(image);
    if (keys.length === 0 || keys.some(key => shown.has(key)) || !isTold(image)) return plan;
    const { manual: _, ...kept } = withText(image.copy, plan);
    return isWaiting(kept) ? plan : kept;
  };
}
