import type { ImageSlot, PlanningSource } from '../../../contract/image-suite.ts';
import { contentType, evidenceOptions, withEvidence } from '../../design/sop-image-content-v2/index.ts';
import { withTexts } from '../../design/sop-image-director/index.ts';
import { factsOf, type PlannedProduct, sellingPointsOf } from '../planned-product.ts';
import { currentPlan } from './suite.ts';

/** A designed image keeps its lines joined by these two characters. Screens show and send real line breaks. */
const DESIGNED_BREAK = '\\n';

/** The lines of an image's texts, whatever breaks they have. */
export function linesOf(copy: string): string[] {
  return copy
    .split(/\\n|\r?\n/)
    .map(line => line.trim())
    .filter(line => line !== '');
}

export function isSameText(one: string, other: string): boolean {
  return linesOf(one).join('\n') === linesOf(other).join('\n');
}

/** The texts that an image was planned with. Its `copy` is different when the seller has typed another one. */
export function plannedText({ kind, recipe, source_refs = [] }: ImageSlot): string {
  if (recipe?.design) return recipe.design.allowed_text_exact.join(DESIGNED_BREAK);
  if (recipe?.text) return `${recipe.text.title}\n${recipe.text.body}`;
  return (kind === 'sku' && source_refs.find(reference => reference.kind === 'sku')?.excerpt) || '';
}

/**
 * Puts what the seller has typed for an image on another plan of it. When the product's facts and selling points say the
 * same, the image is planned with it. Otherwise it keeps the text and says what to do.
 */
export function typedTexts(
  product: PlannedProduct,
  sources: PlanningSource[],
): (copy: string, plan: ImageSlot) => ImageSlot {
  const evidence = {
    facts: factsOf(product),
    selling_points: sellingPointsOf(product, currentPlan(product)),
    sources,
  };

  const planned = (plan: ImageSlot, lines: string[]): ImageSlot | undefined => {
    if (plan.recipe?.design) return withTexts(plan, lines, evidence);
    const type = contentType(plan.recipe ?? {});
    const body = lines[0] === plan.recipe?.text?.title ? lines.slice(1) : lines;
    const option =
      type && evidenceOptions(type, evidence).find(({ text }) => isSameText(text, body.join('\n')));
    if (!option) return undefined;
    const { needs_input: _input, needs_processing: _reason, ...ready } = plan;
    return withEvidence(ready, option);
  };

  const obstacle = (plan: ImageSlot, lines: string[]): string => {
    if (plan.image_type === 'standard_hero') return '标准主图不添加文字，请清空计划文案。';
    if (plan.kind === 'sku')
      return `SKU图片的文字固定为“${linesOf(plannedText(plan)).join(' ')}”。要改文字，请修改这个SKU的规格名称`;
    if (lines.length === 0) return '请填写这张图片的文字，或移除这张图片';
    const unknown = lines.filter(line => line !== plan.recipe?.text?.title && !planned(plan, [line]));
    if (unknown.length === 0) return '这些文字不能放在同一张图片上，请只保留其中一部分';
    const quoted = unknown.map(line => `“${line}”`).join('、');
    return `${quoted}不是已确认的资料或卖点。请先在商品资料中确认，或改用已确认的文字`;
  };

  return (copy, plan) => {
    const lines = linesOf(copy);
    if (isSameText(copy, plannedText(plan))) return { ...plan, copy: plannedText(plan) };
    const isFixed = plan.kind === 'sku' || plan.image_type === 'standard_hero';
    const result = isFixed ? undefined : planned(plan, lines);
    if (result) return { ...result, manual: true };
    const kept = lines.join(plan.recipe?.design ? DESIGNED_BREAK : '\n');
    return { ...plan, copy: kept, manual: true, needs_processing: obstacle(plan, lines) };
  };
}
