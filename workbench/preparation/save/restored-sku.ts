/*
 * Puts a removed SKU back among the draft's rows, or refuses with the reason. The checks run from
 * cheap to costly: the request, the stored row, conflicts with the present rows, the chosen SPUs
 * and last the image file. Nothing is stored here: the caller gets a new form and the draft's own
 * stays as it was, so a refusal at any step leaves no trace.
 */
import { join } from 'node:path';
import { DRAFT_IMAGES, type DraftForm, type DraftSku } from '../../../contract/listings/drafts.ts';
import { trimmed } from '../../../contract/readiness/draft-parts.ts';
import { insideFolder } from '../../../platform/files.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { currentMatrix } from '../readiness.ts';
import type { ProductDraft } from '../record.ts';
import { withOwnCode } from '../skus/removed-skus.ts';
import type { Services, Work } from '../work.ts';

/** The product's form with a removed SKU at its old place. */
export async function formWithRestored({ job, draft, body }: Work, { root }: Services): Promise<DraftForm> {
  if (body.data !== undefined || body.form !== undefined)
    throw refuse('恢复SKU时不能同时保存其他修改，请先保存', 400);
  const { form } = draft;
  const { deleted_skus = [] } = job.preparation;
  const deleted = deleted_skus.find(({ row }) => row.id === body.restore_sku_id);
  if (!deleted) throw refuse('已删除SKU不存在或已经恢复');

  const { row, position } = deleted;
  // Both texts are compared as a JSON array, which keeps the border between them: “ab” with “c”
  // isn't the same as “a” with “bc”.
  const texts = ({ value1, value2 }: DraftSku) => JSON.stringify([trimmed(value1), trimmed(value2)]);
  if (form.skus.some(({ id }) => id === row.id))
    throw refuse('恢复失败：SKU身份与当前行冲突，未覆盖现有资料');
  if (form.skus.some(sku => texts(sku) === texts(row)))
    throw refuse('恢复失败：规格组合与当前SKU重复，请先核对冲突行');
  // Rows without a source code skip this check, or two of the seller's own SKUs would count as the
  // same one.
  if (row.source_sku_code && form.skus.some(sku => sku.source_sku_code === row.source_sku_code))
    throw refuse('没有恢复：来源表里的这个SKU已经在列表里');
  const { source_spu_code: spu } = row;
  const source = currentMatrix(job.preparation);
  if (source && typeof spu === 'string' && !source.spu_codes.includes(spu))
    throw refuse(`没有恢复：这个SKU属于SPU“${spu}”，请先在来源中选择它`);
  const image = await usableImage(root, draft, row.image);
  const restored: DraftSku = { ...withOwnCode(row, form.skus), image };
  // A position past the end appends the row: with position 2 and one SKU left, it becomes the
  // second.
  return { ...form, skus: form.skus.toSpliced(position, 0, restored) };
}

/** An image that the draft has lost since is left out: the seller can choose another one. */
async function usableImage(root: string, { id, assets }: ProductDraft, image: string): Promise<string> {
  const asset = assets.find(asset => asset.id === image);
  if (!asset) return '';
  try {
    await nativeImage.size(insideFolder(join(root, DRAFT_IMAGES, id), asset.file));
    return image;
  } catch {
    throw refuse('恢复失败：原SKU图片无法读取，请先核对原图片');
  }
}
