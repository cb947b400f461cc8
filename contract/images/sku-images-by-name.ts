import type { Draft, DraftAsset, DraftSku, SkuImageMatch } from '../listings/drafts.ts';
import { trimmed } from '../readiness/draft-parts.ts';
import { skuLabel } from '../skus/shown-name.ts';
import { withoutPictureEnding } from './formats.ts';

type Row = SkuImageMatch['rows'][number];
type NamedSku = Pick<DraftSku, 'value1' | 'value2'>;

/** Characters between two words of a file name or a SKU value. File names can't contain some of them. */
const SEPARATORS = /[\s\-_.,，、·/\\+&|*:：?？"“”<>()（）[\]【】]+/g;

/** The images of a draft that have the names of its SKUs, with one row for each SKU. */
export function matchRows({ form, assets }: Pick<Draft, 'form' | 'assets'>): Row[] {
  const skus = form.skus ?? [];
  const images = assets.filter(({ category }) => category !== 'unused');
  return skusByImageNames(skus, images, ({ name }) => [name]).map(
    ({ sku, suggested, candidates, reason }) => ({
      sku_id: sku.id,
      label: skuLabel(sku),
      reason,
      current: images.some(({ id }) => id === sku.image) ? sku.image : '',
      suggested: suggested?.id ?? '',
      candidates: candidates.map(candidate),
    }),
  );
}

interface NamedImage<Sku, Image> {
  sku: Sku;
  /** The one that certainly shows the SKU. */
  suggested?: Image;
  candidates: Image[];
  reason: string;
}

/**
 * Finds the image of each SKU by the names of the files. One is suggested when it is the only one with the SKU's full name.
 * When no image has the full name, the only one with the first value is suggested: a colour often has one photo for all
 * sizes.
 */
export function skusByImageNames<Sku extends NamedSku, Image>(
  skus: readonly Sku[],
  all: readonly Image[],
  namesOf: (image: Image) => readonly string[],
): NamedImage<Sku, Image>[] {
  const images = all.map(image => ({
    image,
    names: namesOf(image).map(name => comparable(withoutPictureEnding(name))),
  }));
  const firstValues = new Set(skus.map(({ value1 }) => comparable(value1)));
  return skus.map(sku => {
    const values = [sku.value1, sku.value2].map(comparable).filter(Boolean);
    const full = [values, values.toReversed()].map(order => comparable(order.join('-')));
    const same = images.filter(({ names }) => names.some(name => name && full.includes(name)));
    const partly = images.filter(
      image => !same.includes(image) && image.names.some(name => values.some(value => contains(name, value))),
    );
    const first = comparable(sku.value1);
    // "深蓝" also contains "蓝", but it is the name of another SKU.
    const fitting = partly.filter(({ names }) =>
      names.some(name => name === first || !firstValues.has(name)),
    );
    const isShared =
      same.length === 0 && fitting.length === 1 && (fitting[0]?.names.includes(first) ?? false);
    const [suggested] = isShared ? fitting : same.length === 1 ? same : [];
    return {
      sku,
      suggested: suggested?.image,
      candidates: [...same, ...partly].map(({ image }) => image),
      reason: isShared
        ? `文件名与“${trimmed(sku.value1)}”一致`
        : reasonOf(values.length, same.length, partly.length),
    };
  });
}

function candidate({ id, name }: DraftAsset): Row['candidates'][number] {
  return { id, name };
}

function reasonOf(values: number, same: number, partly: number): string {
  if (values === 0) return '规格没有填写';
  if (same === 1) return '文件名与规格一致';
  if (same > 1) return `有 ${same} 张同名图片，请手动选择`;
  return partly > 0 ? '只有部分规格相符，请手动选择' : '没有名称相符的图片';
}

/**
 * The text without blanks and separators, as people write "橙色 350 ml" in different ways. They stay between two numbers and
 * between two Latin words: 1-23 is not 12-3.
 */
function comparable(text: unknown): string {
  const plain = String(text ?? '')
    .normalize('NFKC')
    .toLowerCase();
  return plain
    .replace(SEPARATORS, '-')
    .replace(/(?<![a-z\d])-|-(?![a-z\d])/g, '')
    .replace(/(?<=\d)-(?=[a-z])/g, '');
}

/** Latin letters and digits must be a whole word: "blue" doesn't contain the size "l". */
function contains(name: string, value: string): boolean {
  return /^[a-z\d]+$/.test(value) ? name.split(/[^a-z\d]+/).includes(value) : name.includes(value);
}
