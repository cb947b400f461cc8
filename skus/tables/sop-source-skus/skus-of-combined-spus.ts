/*
 * Turns the chosen SPUs of a source snapshot into the SKUs of one product and gathers what speaks
 * against selling them so. Requests that can't be worked on are refused first, in this order: the
 * SPU codes, the mapping, the number of SKUs. After that, faults in texts, stocks and prices are
 * collected. One list of conflicts starts with the SPUs and grows with the rows and the
 * comparisons between them. The result is ready when neither conflicts nor pricing errors are
 * left.
 */
import { LONGEST_SPEC_VALUE, MOST_SKUS } from '../../../contract/limits.ts';
import type {
  PricingRule,
  SkuMapping,
  SkuMatrix,
  SkuMatrixRow,
} from '../../../contract/skus/skus-from-tables.ts';
import { count, forbidden } from '../../../contract/skus/sop-sku-limits.ts';
import type { SourceSnapshot, SourceSpu } from '../../../contract/skus/source-tables.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type SourcedProduct, sourceRows } from '../sku-rows.ts';
import { read } from '../sop-snapshot/check-table.ts';
import { columns } from './mapped-columns.ts';
import { matrixRow } from './sku-texts-and-price.ts';
import { productConflicts } from './sold-together.ts';

interface MatrixRequest extends SourcedProduct {
  /**
   * Has no known shape until `read` has checked it.
   */
  snapshot: unknown;
  spu_codes: string[];
  mapping?: SkuMapping | null;
  pricing?: PricingRule;
}

/** Makes the SKUs of one product from one or more SPUs. Lists all conflicts and all missing prices at once. */
export function matrix(request: MatrixRequest): SkuMatrix {
  const { spu_codes, mapping, pricing = {}, attachment } = request;
  const snapshot = read(request.snapshot);
  const spus = chosenSpus(snapshot, spu_codes);
  if (mapping?.confirmed !== true) throw refuse('先核对并保存两级字段及成本单位映射', 400);
  const sourced = sourceRows(snapshot, spus, request);
  // To price SKUs that a draft has already, the source may have any number of others.
  if (sourced.length < 1 || (request.adds && sourced.length > MOST_SKUS))
    throw refuse(`合并后需1至${MOST_SKUS}条真实来源SKU（软件容量上限，非平台已核实上限）`, 400);

  // `matrixRow` adds to this same list while the rows are made, so the rows must exist before
  // their texts are compared below.
  const conflicts = productConflicts(spus, mapping.scope_review === true);
  const rows = sourced.map(source => matrixRow(source, mapping, pricing, conflicts));
  conflicts.push(...rows.flatMap(textConflicts), ...repeatConflicts(rows));
  const pricing_errors = rows.flatMap(row =>
    row.pricing_errors.map(error => `${row.source_sku_code}：${error}`),
  );
  // `scope_digest` covers the codes in their order, the mapping and the source file, but not the
  // pricing: another price rule leaves it the same. The mapping is copied, so later changes to the
  // request don't reach the result.
  return {
    version: 2,
    spu_codes,
    spu_code: (spu_codes.length === 1 && spu_codes[0]) || null,
    name: [...new Set(spus.map(({ name }) => name).filter(Boolean))].join('、'),
    source: snapshot.spu_source_url,
    rows,
    mapping: structuredClone(mapping),
    source_hash: attachment.sha256,
    source_attachment_id: attachment.id,
    conflicts: [...new Set(conflicts)],
    pricing_errors,
    ready: conflicts.length === 0 && pricing_errors.length === 0,
    scope_digest: writtenDigest([spu_codes, mapping, attachment.sha256]),
    columns: columns(snapshot),
  };
}

function chosenSpus({ spus }: SourceSnapshot, codes: string[]): SourceSpu[] {
  const byCode = new Map(spus.map(spu => [spu.code, spu]));
  // The map keeps the last SPU of each code, so an earlier one with the same code is not the
  // object found there. Of two SPUs with the code P1, the first is caught. This looks at the whole
  // table, not just at the chosen SPUs.
  const repeated = spus.find(spu => byCode.get(spu.code) !== spu);
  if (repeated) throw refuse(`来源快照的SPU编号重复，请修正来源表后重新导出：${repeated.code}`, 400);
  // A bare text such as 'P1' has a length and distinct characters, so only the check for an array
  // stops it.
  if (!Array.isArray(codes) || codes.length === 0 || new Set(codes).size < codes.length)
    throw refuse('请选择至少一个SPU，不能重复', 400);
  // Keeps the order of the request, not that of the table.
  return codes.map(code => {
    const spu = byCode.get(code);
    if (!spu) throw refuse('来源快照没有所选SPU，请重新选择', 400);
    return spu;
  });
}

function textConflicts({ source_sku_code, value1, value2 }: SkuMatrixRow): string[] {
  return Object.entries({ value1, value2 }).flatMap(([dimension, text]) => [
    ...(forbidden(text) ? [`${source_sku_code}的规格含隐藏字符，或只是补差价、邮费等，请调整映射`] : []),
    ...(count(text, 'unicode') > LONGEST_SPEC_VALUE
      ? [`${source_sku_code} ${dimension}超过用户暂定${LONGEST_SPEC_VALUE}字符，请调整映射并保留必要事实`]
      : []),
  ]);
}

function repeatConflicts(rows: SkuMatrixRow[]): string[] {
  // A SKU whose texts are missing has a conflict already.
  const named = rows.filter(row => row.value2);
  // Ids are compared for all rows, even those without texts. The two texts are compared as JSON,
  // because simply joined, 'ab' and 'c' would equal 'a' and 'bc'.
  return [
    ...repeated(rows, ({ id }) => id).map(codes => `${codes}的来源记录身份重复，不能合并`),
    ...repeated(named, ({ value1, value2 }) => JSON.stringify([value1, value2])).map(
      codes => `${codes}的两级规格完全相同，请选择能区分它们的来源字段`,
    ),
  ];
}

/** The codes of the SKUs that have the same key as another one, for each such key. */
function repeated(rows: SkuMatrixRow[], key: (row: SkuMatrixRow) => string): string[] {
  // Groups stand in the order of their first row. When S1 and S6 share a key, they give one entry,
  // 'S1、S6'.
  return [...Map.groupBy(rows, key).values()]
    .filter(({ length }) => length > 1)
    .map(group => group.map(row => row.source_sku_code).join('、'));
}
