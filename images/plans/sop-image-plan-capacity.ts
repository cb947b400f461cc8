import { asList, isRecord } from '../../contract/payload.ts';
import { Refusal } from '../../platform/refusal.ts';

/** How much room an image plan may take. The plans of a product are stored together, whenever one of them changes. */

const SLOTS = 125;
const SLOT_BYTES = 128 * 1024;
const DETAIL_PLAN_BYTES = 2 * 1024 * 1024;
/** Everything but the images and the detail plan. */
const ENVELOPE_BYTES = 2 * 1024 * 1024;
const TOTAL_BYTES = SLOTS * SLOT_BYTES + DETAIL_PLAN_BYTES + ENVELOPE_BYTES;

export const LIMITS = Object.freeze({
  max_slots: SLOTS,
  max_slot_bytes: SLOT_BYTES,
  max_prompt_bytes: 64 * 1024,
  max_detail_plan_bytes: DETAIL_PLAN_BYTES,
  max_draft_bytes: TOTAL_BYTES,
  max_plan_bytes: TOTAL_BYTES,
});

const KIND_LABELS: Record<string, string> = { detail: '详情图', sku: 'SKU图' };

/** Refuses a draft that is too big. One that is too big as a whole is reported as a whole. */
export function checkDraft(draft: unknown): void {
  if (!isRecord(draft)) return;
  checkCount(draft);
  checkTotal(draft);
  checkSlots(draft);
  checkDetails(draft);
}

/** Refuses a product's plan that is too big. It is reported by its first image that is too big, if there is one. */
export function checkPlan(plan: unknown): void {
  if (!isRecord(plan)) return;
  checkCount(plan);
  checkSlots(plan);
  checkDetails(plan);
  checkTotal(plan);
}

export function checkCount({ images }: { images?: unknown }): void {
  const actual = asList(images).length;
  if (actual > SLOTS)
    throw tooBig('slot_limit', `图片规划最多支持 ${SLOTS} 张图片，请减少图片或SKU`, { limit: SLOTS, actual });
}

function checkSlots({ images }: Record<string, unknown>): void {
  for (const [index, slot] of asList(images).entries()) {
    const { id: slot_id, kind, prompt_bundle } = isRecord(slot) ? slot : {};
    const prompt = sizeOf(isRecord(prompt_bundle) ? prompt_bundle.prompt : null);
    if (prompt > LIMITS.max_prompt_bytes)
      throw tooBig('prompt_limit', `第${index + 1}个图片Prompt模块为${prompt}字节，超过预算`, {
        slot_id,
        limit: LIMITS.max_prompt_bytes,
        actual: prompt,
        next_step: '精简该图片的文案和绑定资料',
      });
    const actual = sizeOf(slot);
    const label = KIND_LABELS[String(kind)] ?? '主图';
    if (actual > SLOT_BYTES)
      throw tooBig(
        'slot_size_limit',
        `第${index + 1}个${label}模块为${actual}字节，超过预算；请检查该图片的规划资料`,
        { slot_id, limit: SLOT_BYTES, actual, next_step: '检查该图片的结构化事实和引用绑定' },
      );
  }
}

function checkDetails({ detail_plan }: Record<string, unknown>): void {
  const actual = sizeOf(detail_plan);
  if (actual > DETAIL_PLAN_BYTES)
    throw tooBig('detail_limit', `详情图规划模块为${actual}字节，超过预算；请检查重复详情规则`, {
      limit: DETAIL_PLAN_BYTES,
      actual,
      next_step: '检查详情投影中的重复结构',
    });
}

function checkTotal(record: Record<string, unknown>): void {
  const actual = sizeOf(record);
  if (actual <= TOTAL_BYTES) return;
  const modules = Object.entries(record).map(([key, value]) => ({ key, bytes: sizeOf(value) }));
  const message = `当前图片规划模块总量为${actual}字节，超过上限${TOTAL_BYTES}字节；请检查占用最大的模块`;
  throw tooBig('total_limit', message, {
    limit: TOTAL_BYTES,
    actual,
    largest_modules: modules.toSorted((a, b) => b.bytes - a.bytes).slice(0, 3),
    next_step: '检查图片位、详情投影和Prompt摘要模块',
    derived_from: {
      slots: SLOTS,
      slot_bytes: SLOT_BYTES,
      detail_plan_bytes: DETAIL_PLAN_BYTES,
      envelope_bytes: ENVELOPE_BYTES,
    },
  });
}

/** In bytes, as it is stored. */
function sizeOf(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value) ?? 'null');
}

/** The details tell clients where to look. */
function tooBig(code: string, message: string, details: Record<string, unknown>): Refusal {
  return Object.assign(new Refusal(message, { code: `image_plan_${code}` }), details);
}
