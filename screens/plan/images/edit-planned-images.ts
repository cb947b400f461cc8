import { areAllDrawn, drawingMethod } from '../../../contract/images/drawn-images.ts';
import type { DraftEdit, ImageDraft, ImageEdit, PhotoTarget } from '../../../contract/images/plan-draft.ts';
import { plannedImages } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { changedParts, type Parts, same, withParts } from '../../kit/merge-changes.ts';
import { NO_LIMIT } from '../../kit/time-limit.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../open-product/index.ts';

/** Where the page shows how a change of the planned images has ended. */
export const SUITE_PLACE = 'images.suite';

/** Asks for images that are designed. */
export const DESIGNED = { image_system_version: 2 } as const;

/** What the seller can change for all planned images together. */
const SETTINGS = [
  'material_selection',
  'style_references',
  'style_primary_edits',
  'reference_mode',
] as const satisfies (keyof ImageDraft)[];
type Settings = Pick<ImageDraft, (typeof SETTINGS)[number]>;

/** Only what the seller has changed. Everything else follows the product, whoever changes it meanwhile. */
export interface DraftEdits {
  /** By the ids of the images. */
  images: Record<string, Omit<ImageEdit, 'id'>>;
  settings: Parts;
  /** The ids of the images, when the seller has moved some. */
  order?: string[];
  /** Those of the removed images, when they aren't the stored ones. */
  removed?: string[];
}

const MOST_REPEATS = 3;

type Suite = Pick<ProductState, 'job' | 'unsaved'>;

function storedDraft({ job }: Pick<Suite, 'job'>): ImageDraft | undefined {
  return job?.preparation.operation_plan?.image_draft;
}

/** The images that the seller works on, with what isn't saved yet. Those that were handed over can't be changed. */
export function editedDraft({ job, unsaved }: Suite): ImageDraft | undefined {
  const draft = storedDraft({ job });
  const edits = unsaved.image_draft;
  return draft && edits && job && !isHandedOver(job) ? withEdits(draft, edits) : draft;
}

function withEdits(draft: ImageDraft, { images, settings, order, removed }: DraftEdits): ImageDraft {
  const all = allImages(draft).map(image => withImageEdit(image, images[image.id]));
  const gone = removed ?? idsOf(draft.deleted_images);
  const places = new Map(order?.map((id, place) => [id, place]));
  const placeOf = ({ id }: ImageSlot) => places.get(id) ?? places.size;
  return {
    ...draft,
    ...withParts(settingsOf(draft), settings),
    images: all.filter(({ id }) => !gone.includes(id)).toSorted((a, b) => placeOf(a) - placeOf(b)),
    deleted_images: all.filter(({ id }) => gone.includes(id)),
  };
}

function withImageEdit(image: ImageSlot, edit: Omit<ImageEdit, 'id'> | undefined): ImageSlot {
  if (!edit) return image;
  const { needs_processing, ...rest } = image;
  // Only the save tells whether the image can have its new text.
  const waits = edit.copy === undefined || image.needs_input;
  return { ...rest, ...(waits && needs_processing && { needs_processing }), ...edit };
}

/** Changes planned images on the page. They are saved with the next step, or when the seller wants it. */
export function editDraft(
  product: OpenProduct,
  changes: Partial<Settings & Pick<ImageDraft, 'images' | 'deleted_images'>>,
): void {
  const state = product.state();
  const [stored, edited] = [storedDraft(state), editedDraft(state)];
  if (!stored || !edited) return;
  product.keepInput({ image_draft: editsOf({ ...edited, ...changes }, stored) });
}

/** Undefined when nothing differs from what is stored. */
function editsOf(edited: ImageDraft, stored: ImageDraft): DraftEdits | undefined {
  const before = new Map(allImages(stored).map(image => [image.id, editableOf(image)]));
  const images = Object.fromEntries(
    allImages(edited)
      .map(image => [image.id, changedParts(editableOf(image), before.get(image.id) ?? {})] as const)
      .filter(([, changes]) => Object.keys(changes).length > 0),
  );
  const settings = changedParts(settingsOf(edited), settingsOf(stored));
  const removed = idsOf(edited.deleted_images);
  const isRemovedAnew = !same(removed.toSorted(), idsOf(stored.deleted_images).toSorted());
  const order = idsOf(edited.images);
  const unmoved = idsOf(allImages(stored)).filter(id => !removed.includes(id));
  const isMoved = !same(order, unmoved);
  const isChanged = Object.keys({ ...images, ...settings }).length > 0 || isRemovedAnew || isMoved;
  if (!isChanged) return undefined;
  return { images, settings, ...(isMoved && { order }), ...(isRemovedAnew && { removed }) };
}

function settingsOf(draft: ImageDraft): Settings {
  const { material_selection, style_references, style_primary_edits, reference_mode } = draft;
  return { material_selection, style_references, style_primary_edits, reference_mode };
}

function editableOf({ copy, reference_ids, manual_theme }: ImageSlot): Omit<ImageEdit, 'id'> {
  return { copy, reference_ids, manual_theme };
}

function allImages({ images, deleted_images }: ImageDraft): ImageSlot[] {
  return [...images, ...deleted_images];
}

function idsOf(images: ImageSlot[]): string[] {
  return images.map(({ id }) => id);
}

/** What a step on the planned images sends along, so that it is made with what the seller sees. */
export function draftContent(state: Suite): { patch?: DraftEdit; draft_revision?: number } {
  const draft = editedDraft(state);
  const edits = state.unsaved.image_draft;
  if (!draft) return {};
  return { draft_revision: draft.revision, ...(edits && { patch: patchOf(draft, edits) }) };
}

/** Texts that the seller hasn't typed aren't sent. They may follow the product at any time. */
function patchOf(draft: ImageDraft, { images, settings }: DraftEdits): DraftEdit {
  const editOf = ({ id }: ImageSlot): ImageEdit => ({ id, ...images[id] });
  return {
    ...Object.fromEntries(SETTINGS.filter(key => key in settings).map(key => [key, draft[key]])),
    images: draft.images.map(editOf),
    deleted_images: draft.deleted_images.map(editOf),
  };
}

/**
 * Whether the seller chooses the images in the plan editor. They are made as the adopted plan has them: an image plan would
 * begin without these choices.
 */
export function areChosenInEditor({ preparation }: Pick<PlannedJob, 'preparation'>): boolean {
  const { image_draft, proposed, adopted } = preparation.operation_plan ?? {};
  const plan = [proposed, adopted].find(plan => plan?.images?.length);
  return !image_draft && plan?.image_system_version === 1 && plan.image_content_version !== 2;
}

/** Whether the seller has still to choose how one of these images is drawn. */
export function lacksMethod(job: PlannedJob): boolean {
  return areChosenInEditor(job) && !plannedImages(job).images?.every(drawingMethod);
}

/** Plans the first images that the seller can change. Those that templates draw stay so, and all others are designed. */
export async function planImages(product: OpenProduct): Promise<void> {
  const { job } = product.state();
  const version = job && areAllDrawn(plannedImages(job)) ? {} : DESIGNED;
  const take = (operation: 'create' | 'generate') =>
    product.act('sop.preparation_image_workbench', { operation, ...version }, { place: SUITE_PLACE });
  // Products of local programs may have no plan to begin with.
  if (!job?.preparation.operation_plan?.image_draft && !(await take('create'))) return;
  if (!product.state().job?.preparation.operation_plan?.image_draft?.images.length) await take('generate');
}

/** Saves what the seller has changed in the planned images. Returns whether that has worked. */
export async function saveDraft(product: OpenProduct, repeats = 0): Promise<boolean> {
  const state = product.state();
  const { job, unsaved } = state;
  if (!job || !unsaved.image_draft) return true;
  if (isHandedOver(job)) {
    product.keepInput({ image_draft: undefined });
    const text = '这份图片规划已经采用，刚才的修改没有保存。要修改，请创建新的图片规划版本';
    product.tell(SUITE_PLACE, { kind: 'warning', text });
    return false;
  }
  const content = { operation: 'save', ...draftContent(state) } as const;
  const answer = await product.act('sop.preparation_image_workbench', content, {
    place: SUITE_PLACE,
    saves: ['image_draft'],
    isStored: ({ preparation }) => {
      const draft = preparation.operation_plan?.image_draft;
      return (
        draft !== undefined &&
        editsOf(withEdits(draft, unsaved.image_draft as DraftEdits), draft) === undefined
      );
    },
  });
  if (answer) return true;
  // Somebody else has changed the product before the save came. The seller's changes are made to the newest images.
  const newer = product.state().job;
  const isNewer = newer?.revision !== job.revision || newer.preparation.revision !== job.preparation.revision;
  return isNewer && repeats < MOST_REPEATS && saveDraft(product, repeats + 1);
}

/**
 * Adds a photo that the seller chooses in a dialog, for one place in the planned images. What isn't saved yet is saved
 * before that: the photo is stored together with all of them.
 */
export async function addPhotoFor(product: OpenProduct, target: PhotoTarget): Promise<void> {
  if (!(await saveDraft(product))) return;
  const draft = editedDraft(product.state());
  // The dialog stays open for as long as the seller wants.
  const options = { place: SUITE_PLACE, limit: NO_LIMIT };
  await product.act('sop.preparation_attach', { target, draft, draft_revision: draft?.revision }, options);
}

export function isHandedOver({ preparation }: Pick<PlannedJob, 'preparation'>): boolean {
  return preparation.operation_plan?.image_draft?.state === 'promoted';
}
