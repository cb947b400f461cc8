/*
 * Turns the analysis of a title into labelled rows of text. Known keys keep their fixed order,
 * unknown ones follow, and those without text are left out.
 */
import { TITLE_ANALYSIS_KEYS, type TitleAnalysis } from '../../../contract/rounds/state.ts';
import { fieldLabel } from '../../kit/labels.ts';

const LABELS: Record<(typeof TITLE_ANALYSIS_KEYS)[number], string> = {
  product_type: '商品类型',
  product_terms: '商品名称词',
  brand: '品牌',
  category: '类目',
  attributes: '属性',
  product_core: '商品核心',
  core_keywords: '核心词',
  audiences: '适用人群',
  uses: '用途',
  selling_points: '卖点',
};

/** What a model has understood of the product before it wrote a title. What it adds of its own comes last. */
export function titleUnderstandingRows(analysis: TitleAnalysis) {
  // Widened to plain strings, so that any key of the analysis can be looked up in it.
  const known: readonly string[] = TITLE_ANALYSIS_KEYS;
  const others = Object.keys(analysis).filter(key => !known.includes(key));
  return [...known, ...others].flatMap((key, index) => {
    const text = analysisText(analysis[key]);
    const label = LABELS[key as keyof typeof LABELS] ?? fieldLabel(key, index);
    return text ? [{ key, label, text }] : [];
  });
}

function analysisText(value: unknown): string {
  // Nested values are flattened by recursion, without their keys: ['a', '', ['b']] becomes a；b.
  if (typeof value === 'object' && value !== null)
    return Object.values(value).map(analysisText).filter(Boolean).join('；');
  // Null and undefined give no row, but 0 and false do.
  return String(value ?? '').trim();
}
