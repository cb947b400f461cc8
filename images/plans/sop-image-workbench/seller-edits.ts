/*
 * Merges an edit of unknown shape into a stored draft. The shape is checked first, by small checks
 * that are combined into larger ones; then the image lists must name exactly the stored images;
 * only then are the permitted fields laid over the stored slots. A failure at any step throws, so
 * there is no partly edited draft. The stored slots are the source of everything that an edit may
 * not change.
 */
import { isDeepStrictEqual } from 'node:util';
import type {
  DraftEdit,
  ImageDraft,
  ImageEdit,
  MaterialSelection,
} from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { STYLE_DOMAINS } from '../../../contract/images/source-images.ts';
import { isSameCopy } from '../../../contract/images/texts.ts';
import { isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';

/** The draft with the seller's changes. Its images are planned with them later. */
export function withEdits(draft: ImageDraft, edit: unknown): ImageDraft {
  // No edit gives back the very same draft object, not a copy.
  if (edit === undefined || edit === null) return draft;
  if (!isDraftEdit(edit)) throw refuse('图片规划没有保存，请重新打开这个商品，再试一次', 400);
  const {
    material_selection = draft.material_selection,
    style_references = draft.style_references,
    style_primary_edits = draft.style_primary_edits,
    reference_mode = draft.reference_mode,
  } = edit;
  return {
    ...draft,
    material_selection: complete(material_selection),
    style_references,
    style_primary_edits,
    reference_mode,
    ...editedImages(draft, edit),
  };
}

/** Images can be changed, moved, removed and brought back. New ones come only with a new plan. */
function editedImages(
  draft: ImageDraft,
  { images = draft.images, deleted_images = draft.deleted_images }: DraftEdit,
): Pick<ImageDraft, 'images' | 'deleted_images'> {
  // Removed images are included, because an edit may bring them back or remove others.
  const stored = new Map([...draft.images, ...draft.deleted_images].map(slot => [slot.id, slot]));
  const ids = new Set([...images, ...deleted_images].map(({ id }) => id));
  // The count finds duplicates that a set hides: with a, b and c stored, the lists [a, b] and [b,
  // c] name the same ids but have 4 entries instead of 3. It also means that moving an image
  // between the lists takes both lists in one edit, since a list left out is the draft's own.
  if (
    images.length + deleted_images.length !== stored.size ||
    !isDeepStrictEqual(ids, new Set(stored.keys()))
  )
    throw refuse('图片槽位版本已变化，请重新读取');

  // The result follows the order of the edit's list, which is how images are moved. The empty
  // array only satisfies the type, as the ids have been compared above.
  const edited = (edits: ImageEdit[]) =>
    edits.flatMap(edit => {
      const slot = stored.get(edit.id);
      return slot ? editedImage(slot, edit) : [];
    });
  const removed = edited(deleted_images);
  if (removed.some(({ kind }) => kind === 'sku'))
    throw refuse('每个SKU都要有一张图片。不卖的SKU，请在SKU表格里移除');
  return { images: edited(images), deleted_images: removed };
}

/**
 * Takes just these three fields from the edit; whatever else it carries is ignored.
 */
function editedImage(slot: ImageSlot, edit: ImageEdit): ImageSlot {
  const { copy = slot.copy, reference_ids = slot.reference_ids, manual_theme = slot.manual_theme } = edit;
  const hasNewText = !isSameCopy(copy, slot.copy);
  // `needs_processing` belongs to the text that was there, so it is taken off here and put back
  // only when the text stays.
  const { needs_processing, ...rest } = slot;
  const edited: ImageSlot = { ...rest, reference_ids };
  // An undefined theme is not written as a key, because `isDeepStrictEqual` tells such a key from
  // a missing one.
  if (manual_theme !== undefined) edited.manual_theme = manual_theme;
  // Whether an image can have its new text is found out when it is planned with it.
  if (hasNewText) return { ...edited, copy, manual: true };
  return needs_processing === undefined ? edited : { ...edited, needs_processing };
}

/**
 * Fields left out of a given selection become empty and don't fall back to the draft's, so a
 * sender must pass the whole selection. SKUs without a photo lose their entry: { a: 'p1', b: null
 * } becomes { a: 'p1' }.
 */
function complete(selection: Partial<MaterialSelection>): MaterialSelection {
  const { primary_asset_id, auxiliary_asset_ids, detail_asset_ids, sku_bindings, asset_roles } = selection;
  return {
    primary_asset_id: primary_asset_id || null,
    auxiliary_asset_ids: auxiliary_asset_ids ?? [],
    detail_asset_ids: detail_asset_ids ?? [],
    sku_bindings: Object.fromEntries(Object.entries(sku_bindings ?? {}).filter(([, photo]) => photo)),
    asset_roles: asset_roles ?? {},
  };
}

/**
 * An empty record passes, and `withEdits` then keeps the draft's values.
 */
function isDraftEdit(value: unknown): value is DraftEdit {
  return hasValid<DraftEdit>(value, {
    material_selection: isSelection,
    style_references: isStyles,
    style_primary_edits: isRecord,
    reference_mode: mode => mode === 'reference' || mode === 'none',
    images: isListOf(isImageEdit),
    deleted_images: isListOf(isImageEdit),
  });
}

function isSelection(value: unknown): boolean {
  return hasValid<MaterialSelection>(value, {
    primary_asset_id: isTextOrNull,
    auxiliary_asset_ids: isListOf(isText),
    detail_asset_ids: isListOf(isText),
    sku_bindings: isMapOfTexts,
    asset_roles: isMapOfTexts,
  });
}

/**
 * Unlike the fields of a selection, no domain may be missing here.
 */
function isStyles(value: unknown): boolean {
  const isDomain = (domain: unknown) => isRecord(domain) && isListOf(isText)(domain.asset_ids);
  return isRecord(value) && STYLE_DOMAINS.every(domain => isDomain(value[domain]));
}

function isImageEdit(value: unknown): boolean {
  return (
    isRecord(value) &&
    isText(value.id) &&
    hasValid<Pick<ImageSlot, 'copy' | 'manual_theme' | 'reference_ids'>>(value, {
      copy: isText,
      manual_theme: isText,
      reference_ids: isListOf(isText),
    })
  );
}

/**
 * `Record<keyof Fields, Check>` below makes the compiler ask for a check for each field of the
 * type, so a new field can't be forgotten.
 */
type Check = (value: unknown) => boolean;

/** Whether a record is valid in these fields. Each of them may be missing. */
function hasValid<Fields>(record: unknown, fields: Record<keyof Fields, Check>): boolean {
  // Only undefined counts as missing; null goes to the field's own check, and the list checks
  // refuse it.
  return (
    isRecord(record) &&
    Object.entries<Check>(fields).every(([key, isValid]) => record[key] === undefined || isValid(record[key]))
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isTextOrNull(value: unknown): boolean {
  return value === null || isText(value);
}

/**
 * Null is let through as a value, which is how a SKU's photo can be unset.
 */
function isMapOfTexts(value: unknown): boolean {
  return isRecord(value) && Object.values(value).every(isTextOrNull);
}

function isListOf(isMember: (value: unknown) => boolean) {
  return (value: unknown): boolean => Array.isArray(value) && value.every(isMember);
}
