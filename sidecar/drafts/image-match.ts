import { type Draft, type DraftAsset, type SkuImageMatch, skuLabel } from '../../contract/drafts.ts';
import { withoutPictureEnding } from '../../contract/image-formats.ts';
import { requiredText } from '../../contract/payload.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import type { Sidecar } from '../sidecar.ts';
import { findDraft } from './records.ts';

type Row = SkuImageMatch['rows'][number];

/** Characters between two words of a file name or a SKU value. File names can't contain some of them. */
const SEPARATORS = /[\s\-_.,，、·/\\+&|*:：?？"“”<>()（）[\]【】]+/g;

export function matchSkuImages(request: { id: string }, { records }: Sidecar): SkuImageMatch {
  const draft = findDraft(records, requiredText(request, 'id'));
  return { id: draft.id, revision: draft.revision, rows: matchRows(draft) };
}

/**
 * One row for each SKU. An image is suggested when it is the only one with the SKU's full name. When no image has the
 * full name, the only one with the first value is suggested: a colour often has one photo for all sizes.
 */
export function matchRows({ form, assets }: Draft): Row[] {
  const skus = form.skus ?? [];
  const images = assets
    .filter(({ category }) => category !== 'unused')
    .map(asset => ({ asset, name: comparable(withoutPictureEnding(asset.name)) }));
  const firstValues = new Set(skus.map(({ value1 }) => comparable(value1)));
  return skus.map(sku => {
    const values = [sku.value1, sku.value2].map(comparable).filter(Boolean);
    const names = [values, values.toReversed()].map(order => comparable(order.join('-')));
    const same = images.filter(({ name }) => name && names.includes(name));
    const partly = images.filter(
      image => !same.includes(image) && values.some(value => contains(image.name, value)),
    );
    const first = comparable(sku.value1);
    // "深蓝" also contains "蓝", but it is the name of another SKU.
    const fitting = partly.filter(({ name }) => name === first || !firstValues.has(name));
    const shared = same.length === 0 && fitting.length === 1 && fitting[0]?.name === first;
    const suggested = shared ? fitting : same.length === 1 ? same : [];
    return {
      sku_id: sku.id,
      label: skuLabel(sku),
      reason: shared
        ? `文件名与“${trimmed(sku.value1)}”一致`
        : reasonOf(values.length, same.length, partly.length),
      current: images.some(({ asset }) => asset.id === sku.image) ? sku.image : '',
      suggested: suggested[0]?.asset.id ?? '',
      candidates: [...same, ...partly].map(({ asset }) => candidate(asset)),
    };
  });
}

function candidate({ id, name }: DraftAsset): Row['candidates'][number] {
  return { id, name };
}

function reasonOf(values: number, same: number, partly: number): string {
  if (values === 0) return '规格没有填写';
  if (same === 1) return '文件名与规格一致';
  if (same > 1) return `有${same}张同名图片，请手动选择`;
  return partly > 0 ? '只有部分规格相符，请手动选择' : '没有名称相符的图片';
}

/** The text without separators, except between two numbers or two Latin words: 1-23 is not 12-3. */
function comparable(text: unknown): string {
  const plain = String(text ?? '')
    .normalize('NFKC')
    .toLowerCase();
  return plain.replace(SEPARATORS, '-').replace(/(?<![a-z\d])-|-(?![a-z\d])/g, '');
}

/** Latin letters and digits must be a whole word: "blue" doesn't contain the size "l". */
function contains(name: string, value: string): boolean {
  return /^[a-z\d]+$/.test(value) ? name.split(/[^a-z\d]+/).includes(value) : name.includes(value);
}
