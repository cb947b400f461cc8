import type { InputSku, OneclickInput } from './product-input.ts';
import type { PlannedSlot, SizeProportions } from './set-record.ts';

/** How a text writes a unit, the unit in which sizes are compared, and the factor between them. Longer words come first. */
const UNITS: Record<string, { unit: SizeProportions['unit']; factor: number }> = {
  毫升: { unit: 'ml', factor: 1 },
  厘米: { unit: 'mm', factor: 10 },
  毫米: { unit: 'mm', factor: 1 },
  ml: { unit: 'ml', factor: 1 },
  cm: { unit: 'mm', factor: 10 },
  mm: { unit: 'mm', factor: 1 },
  升: { unit: 'ml', factor: 1000 },
  米: { unit: 'mm', factor: 1000 },
  l: { unit: 'ml', factor: 1000 },
  m: { unit: 'mm', factor: 1000 },
};
const SIZE = new RegExp(`(\\d+(?:\\.\\d+)?)\\s*(${Object.keys(UNITS).join('|')})(?![a-z])`, 'i');

const SENTENCES: Record<SizeProportions['axis'], string> = {
  volume_same_shape: '；形状相同，按容量比例表现体积，不直接当成高度或长度比例',
  depth_by_capacity: '；底面相同，按容量比例表现深浅，长宽画得一样',
  length: '；按对应已确认尺寸数值比例表现，不推断其他维度',
};

/** Something that a comparison of sizes can rest on. */
export interface Evidence {
  id: string;
  value: unknown;
}

const RELATIONS_ID = 'photo-relations';

/** The first size in a text. Null when there is none, or when it is zero. */
export function numericSpec(text = ''): { value: number; unit: SizeProportions['unit'] } | null {
  const [, number, word = ''] = SIZE.exec(text) ?? [];
  const known = UNITS[word.toLowerCase()];
  const value = Number(number) * (known?.factor ?? 0);
  return known && value > 0 ? { value, unit: known.unit } : null;
}

/** How the SKUs on an image compare, in words and, where their sizes are known, in numbers. */
export function sizeRelation(
  { sku_ids, size_evidence_ids }: Pick<PlannedSlot, 'sku_ids' | 'size_evidence_ids'>,
  input: OneclickInput,
): Pick<PlannedSlot, 'size_relation' | 'size_proportions'> {
  const skus = sku_ids.flatMap(id => input.form.skus.find(sku => sku.id === id) ?? []);
  if (skus.length < 2) return { size_relation: '单一规格，同一规格画同样大小', size_proportions: null };
  const size_proportions = proportionsOf(skus, input);
  if (size_proportions)
    return {
      size_relation: `${JSON.stringify(size_proportions)}${SENTENCES[size_proportions.axis]}`,
      size_proportions,
    };
  const known = new Map(evidence(input).map(({ id, value }) => [id, value]));
  const said = size_evidence_ids.flatMap(id => (known.has(id) ? [JSON.stringify(known.get(id))] : []));
  return { size_relation: said.join('；'), size_proportions: null };
}

function proportionsOf(skus: InputSku[], input: OneclickInput): SizeProportions | null {
  const sizes = skus.map(({ source_specification = '', value1 }) =>
    numericSpec(`${source_specification} ${value1}`),
  );
  const [first] = sizes;
  const values = sizes.flatMap(size => (size && size.unit === first?.unit ? [size.value] : []));
  const [base] = values;
  if (!first || base === undefined || values.length < skus.length) return null;
  const sku_ids = skus.map(({ id }) => id);
  const ground = first.unit === 'ml' ? sharedBase(input) : undefined;
  const axis = first.unit === 'mm' ? 'length' : ground ? 'depth_by_capacity' : 'volume_same_shape';
  return {
    axis,
    unit: first.unit,
    values,
    sku_ids,
    ratios: values.map(value => value / base),
    basis_ids: ground ? [...sku_ids, ground] : sku_ids,
  };
}

export function evidence({ facts, form, image_intake }: OneclickInput): Evidence[] {
  const { relations } = image_intake;
  const skus = form.skus.map(({ id, source_specification = '', value1 }) => {
    return { id, value: [...new Set([source_specification, value1].filter(Boolean))].join(' ') };
  });
  const seen = relations.confirmed ? [{ id: RELATIONS_ID, value: relations.value }] : [];
  return [...facts, ...skus, ...seen];
}

/** The evidence for what SKUs have in common. Undefined when nothing says that they stand on the same ground. */
export function sharedBase({ image_intake }: OneclickInput): string | undefined {
  const said = JSON.stringify(image_intake.relations);
  return /长宽相近|长宽相同|相同底面/.test(said) ? RELATIONS_ID : undefined;
}
