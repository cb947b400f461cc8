/*
 * Works out how a draft could be tidied, as a proposal that isn't saved here. The title, the SKUs
 * and the attributes each yield their changes, what the seller has to check, and a patch;
 * `previewTidying` merges these. Conflicting values and candidates from the source product are
 * only listed and never enter the patch. Attributes are compared after `plain` has trimmed them,
 * so spaces around a name or value make no difference.
 */
import { matchRows } from '../../contract/images/sku-images-by-name.ts';
import type {
  Draft,
  DraftAttribute,
  DraftForm,
  DraftSku,
  TidyPreview,
} from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import { codedSkus } from '../../contract/skus/codes.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';
import { tidyTitle } from './titles.ts';

/**
 * What one part of the form adds to the preview. An empty `patch` leaves that part as it is.
 */
type Tidied = Pick<TidyPreview, 'changes' | 'to_check' | 'patch'>;

/** The changes that fixed rules can make. Prices, stocks and the seller's own entries stay as they are. */
export function previewTidying(request: { id: string; revision: number }, { records }: Sidecar): TidyPreview {
  const draft = findRevision(records, requiredText(request, 'id'), request.revision);
  const { attributes = [] } = draft.form;
  // Each part patches a key of its own (`title`, `skus` or `attributes`), so merging can't
  // overwrite anything.
  const parts = [tidiedTitle(draft.form), tidiedSkus(draft), tidiedAttributes(attributes)];
  return {
    id: draft.id,
    changes: parts.flatMap(({ changes }) => changes),
    to_check: parts.flatMap(({ to_check }) => to_check),
    conflicts: conflictsIn(attributes),
    attribute_candidates: candidatesFor(draft),
    patch: Object.assign({}, ...parts.map(({ patch }) => patch)),
  };
}

function tidiedTitle(form: DraftForm): Tidied {
  // The result is compared with the untrimmed title, so a single space at the end already counts
  // as a change.
  const title = tidyTitle(trimmed(form.title));
  if (title === (form.title ?? '')) return { changes: [], to_check: [], patch: {} };
  return { changes: [`标题去掉多余空格和重复词：${title}`], to_check: [], patch: { title } };
}

function tidiedSkus(draft: Draft): Tidied {
  const { skus = [] } = draft.form;
  const rows = matchRows(draft);
  // Rows, coded SKUs and the form's SKUs are joined by position, so all three need the same order.
  // An image that is already chosen wins over a suggested one.
  const tidied = codedSkus(draft).map((sku, index): DraftSku => {
    const { current = '', suggested = '' } = rows[index] ?? {};
    return current || !suggested ? sku : { ...sku, image: suggested };
  });
  const withNewCode = tidied.filter(({ code }, index) => code !== skus[index]?.code).length;
  const withNewImage = tidied.filter(({ image }, index) => image !== skus[index]?.image).length;
  const withoutImage = rows.filter(({ current, suggested }) => !current && !suggested).length;
  return {
    changes: [
      ...(withNewCode > 0 ? [`补齐 ${withNewCode} 个SKU编码`] : []),
      ...(withNewImage > 0 ? [`按文件名为 ${withNewImage} 个SKU配上图片`] : []),
    ],
    to_check: withoutImage > 0 ? [`${withoutImage} 个SKU没有图片，按文件名也无法确定，请手动选择`] : [],
    patch: withNewCode + withNewImage > 0 ? { skus: tidied } : {},
  };
}

function tidiedAttributes(attributes: DraftAttribute[]): Tidied {
  const filled = valuesByName(attributes);
  const seen = new Set<string>();
  let blank = 0;
  let repeated = 0;
  // Of "材质：金属" twice, "材质：" and an empty row, only the first stays: 2 repeated, 1 blank. Rows with
  // different values for one name all stay, as a conflict for the seller.
  const kept = attributes.filter(row => {
    const { name, value } = plain(row);
    const text = JSON.stringify([name, value]);
    // `seen.add` returns the set, which is truthy, so the row is kept and remembered in one step.
    if (!name && !value) blank += 1;
    else if (seen.has(text) || (!value && filled.has(name))) repeated += 1;
    else return seen.add(text);
    return false;
  });
  return {
    changes: [
      ...(blank > 0 ? [`删除 ${blank} 行空白属性`] : []),
      ...(repeated > 0 ? [`合并 ${repeated} 行重复属性`] : []),
    ],
    to_check: kept.map(plain).flatMap(({ name, value }) => {
      // Kept rows have a name or a value, so one without a value surely has a name to show.
      if (!value) return [`属性“${name}”没有填写`];
      return name ? [] : [`属性值“${value}”没有属性名称`];
    }),
    patch: blank + repeated > 0 ? { attributes: kept } : {},
  };
}

/** Attributes with several values. Only the seller knows which value is right. */
function conflictsIn(attributes: DraftAttribute[]): TidyPreview['conflicts'] {
  return [...valuesByName(attributes)]
    .filter(([, values]) => values.length > 1)
    .map(([name, alternatives]) => ({ name, alternatives }));
}

/** Values of the source product for attributes that aren't filled in. */
function candidatesFor({ form, source_attributes = [] }: Draft): TidyPreview['attribute_candidates'] {
  // A name without a value isn't in this map, so it still gets candidates.
  const filled = valuesByName(form.attributes ?? []);
  return [...valuesByName(source_attributes)]
    .filter(([name]) => !filled.has(name))
    .map(([name, values]) => ({ name, values, sources: ['来源商品'] }));
}

/**
 * Rows that lack a name or a value are left out. Each name has its different values in the order
 * of their first appearance, so more than one means a conflict.
 */
function valuesByName(attributes: DraftAttribute[]): Map<string, string[]> {
  const rows = attributes.map(plain).filter(({ name, value }) => name && value);
  const groups = Map.groupBy(rows, ({ name }) => name);
  return new Map([...groups].map(([name, same]) => [name, [...new Set(same.map(({ value }) => value))]]));
}

function plain({ name, value }: DraftAttribute): DraftAttribute {
  return { name: trimmed(name), value: trimmed(value) };
}
