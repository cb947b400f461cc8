/*
 * Prints image plans to the console for a person to judge. A whole plan goes through `printSheet`,
 * and the difference between two states through `printChanges`; both end in `printImage`, which
 * collects labelled rows and drops the empty ones. What counts as a change is decided by `shown`
 * alone, which reduces an image to one comparable string.
 */
import type { ImageDesign } from '../../contract/images/designs.ts';
import type { ImageDraft } from '../../contract/images/plan-draft.ts';
import { type ImageSlot, isWaiting, KIND_NAMES } from '../../contract/images/planned-image.ts';
import { factText } from '../../contract/products/confirmed-facts.ts';
import { directionOf } from '../../images/design/sop-image-director/compositions.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';

export function printHeading(text: string): void {
  console.log(`\n${'═'.repeat(60)}\n${text}\n${'═'.repeat(60)}`);
}

/** Prints what a person has to know about each image to judge it. */
export function printSheet({ images }: Pick<ImageDraft, 'images'>, product: PlannedProduct): void {
  const waiting = images.filter(isWaiting).length;
  printHeading(`${product.preparation.name}：${images.length}张图，${waiting}张待补资料`);
  for (const slot of images) printImage(slot, product);
}

/** The same for what has changed between two states of a plan. One line tells what stayed. */
export function printChanges(before: ImageDraft, after: ImageDraft, product: PlannedProduct): void {
  // A new image has no entry here, so its lookup gives undefined, which differs from any string:
  // it counts as changed and is marked 新增.
  const earlier = new Map(before.images.map(slot => [slot.id, shown(slot)]));
  const changed = after.images.filter(slot => earlier.get(slot.id) !== shown(slot));
  const present = new Set(after.images.map(({ id }) => id));
  const gone = before.images.filter(({ id }) => !present.has(id));
  // Removed images are not in this number. If 10 images become 9 and 2 of those changed, it says
  // 7.
  console.log(`不变：${after.images.length - changed.length}张`);
  for (const slot of gone) console.log(`\n移除：${titleOf(slot)}`);
  for (const slot of changed) printImage(slot, product, earlier.has(slot.id) ? '更新：' : '新增：');
}

function printImage(slot: ImageSlot, product: PlannedProduct, mark = ''): void {
  const design = slot.recipe?.design;
  const waits = isWaiting(slot);
  // A row without text isn't printed. A design without texts says 无文字, so that this can be told
  // from a missing row; without a design, the slot's own copy stands in.
  const rows: [string, string | undefined][] = [
    ['任务', design?.main_decision_task],
    ['文字', design ? design.allowed_text_exact.join(' ｜ ') || '无文字' : slot.copy],
    ...(design ? evidenceRows(design) : []),
    // An image that waits is designed anew as soon as it has what it needs.
    ...(waits ? [] : pictureRows(slot)),
    ['照片', slot.reference_ids.map(id => photoName(id, product)).join('、')],
    ['愿望', slot.manual_theme],
    ['还缺', waits ? slot.needs_processing || '资料' : undefined],
    ['过期', slot.needs_refresh ? '商品资料已变化' : undefined],
  ];
  console.log(`\n${mark}${titleOf(slot)}  [${slot.id}]`);
  for (const [name, text] of rows) if (text) console.log(`  ${name}  ${text}`);
}

/**
 * Without a design, the composition falls back to the scene of the slot, and the other two rows
 * disappear.
 */
function pictureRows({ recipe, scene }: ImageSlot): [string, string | undefined][] {
  const design = recipe?.design;
  return [
    ['画面', design?.visual_goal],
    ['构图', design ? directionOf(design.framework) : scene],
    ['镜头', design?.adjacent_difference?.required_changes.at(-1)],
  ];
}

/** The fact behind each text. */
function evidenceRows({ evidence_binding, allowed_text_exact }: ImageDesign): [string, string][] {
  // The row is left out when the image has neither texts nor facts. Texts without a bound fact are
  // put down to the SKU data.
  const facts = evidence_binding.map(({ field, value }) => `${field}：${factText(value)}`);
  if (allowed_text_exact.length === 0 && facts.length === 0) return [];
  return [['依据', facts.join(' ｜ ') || 'SKU资料']];
}

function titleOf({ kind, order, role_label, width, height }: ImageSlot): string {
  return `${KIND_NAMES[kind]}${order} ${role_label ?? ''} ${width}×${height}`;
}

/**
 * A photo that is no longer among the sources still gets an entry with its id, so the gap shows on
 * the sheet.
 */
function photoName(id: string, { sources }: PlannedProduct): string {
  return sources.find(({ asset_id }) => asset_id === id)?.name ?? `缺失的照片 ${id}`;
}

/** What buyers and the seller see of an image. */
function shown(slot: ImageSlot): string {
  // A field that is added to the sheet must be added here too, or a change of it goes unreported.
  // The design counts through its digest, or through the instance key where there is no digest.
  // Size, order and role are not compared.
  const { recipe, copy, reference_ids, manual_theme, needs_refresh } = slot;
  const design = recipe?.design_digest ?? recipe?.instance_key;
  return JSON.stringify([design, copy, reference_ids, manual_theme, needs_refresh, isWaiting(slot)]);
}
