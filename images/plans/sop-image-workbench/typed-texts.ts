import type { ImageSlot, PlanningSource } from '../../../contract/images/planned-image.ts';
import { designedCopy, isSameCopy, linesOf } from '../../../contract/images/texts.ts';
import { factPieces } from '../../../contract/products/fact-pieces.ts';
import { EXTREME } from '../../../contract/products/forbidden-words.ts';
import {
  contentType,
  type EvidenceData,
  evidenceOptions,
  withEvidence,
} from '../../design/sop-image-content-v2/index.ts';
import { withTexts } from '../../design/sop-image-director/index.ts';
import { imageData, type PlannedProduct, sellingPointsOf } from '../planned-product.ts';

/** The texts that an image was planned with. Its `copy` is different when the seller has typed another one. */
export function plannedText({ kind, recipe, source_refs = [], copy }: ImageSlot): string {
  if (recipe?.design) return designedCopy(recipe.design.allowed_text_exact);
  if (recipe?.text) return `${recipe.text.title}\n${recipe.text.body}`;
  if (kind !== 'sku') return '';
  // A fresh plan isn't bound yet, and nobody has typed anything for it.
  return source_refs.find(reference => reference.kind === 'sku')?.excerpt ?? copy;
}

/**
 * Puts what the seller has typed for an image on another plan of it. When the product's facts and selling points say the
 * same, the image is planned with it. Otherwise it keeps the text and says what to do.
 */
export function typedTexts(
  product: PlannedProduct,
  sources: PlanningSource[],
): (copy: string, plan: ImageSlot) => ImageSlot {
  const evidence: EvidenceData = {
    ...imageData(product),
    sources,
    selling_points: sellingPointsOf(product),
  };
  return (copy, plan): ImageSlot => {
    const lines = linesOf(copy);
    const isEmptySku = plan.kind === 'sku' && lines.length === 0;
    // The seller's text stays his own, also while the plan happens to say the same.
    if (isEmptySku || isSameCopy(copy, plannedText(plan))) {
      const unchanged: ImageSlot = { ...plan, copy: plannedText(plan) };
      return plan.kind === 'sku' ? unchanged : { ...unchanged, manual: true };
    }
    const kept = plan.recipe?.design ? designedCopy(lines) : lines.join('\n');
    const waiting = (needs_processing: string): ImageSlot => ({
      ...plan,
      copy: kept,
      manual: true,
      needs_processing,
    });
    if (plan.image_type === 'standard_hero') return waiting('标准主图不添加文字，请清空计划文案。');
    if (plan.kind === 'sku')
      return waiting(
        `SKU图的文字固定为“${plannedText(plan)}”，请改回或清空。要用别的文字，请修改这个SKU的规格`,
      );
    const result = plan.recipe?.design ? designed(plan, lines, evidence) : drawn(plan, lines, evidence);
    return typeof result === 'string' ? waiting(result) : { ...result, manual: true };
  };
}

/** A designed image can have every confirmed text, also several that were typed in one line. */
function designed(plan: ImageSlot, lines: string[], evidence: EvidenceData): ImageSlot | string {
  const isConfirmed = (text: string) => withTexts(plan, [text], evidence) !== undefined;
  const confirmed = (text: string, cut: (text: string) => string[]) => (isConfirmed(text) ? text : cut(text));
  const texts = lines
    .flatMap(line => confirmed(line, factPieces))
    .flatMap(piece => confirmed(piece, list => list.split('、')));
  const result = withTexts(plan, texts, evidence);
  if (result) return result;
  const extreme = texts.find(text => EXTREME.test(text));
  if (extreme) return `“${extreme}”里有绝对化用语，不能写在图上，请换一种说法`;
  const unknown = texts.filter(text => !isConfirmed(text)).map(text => `“${text}”`);
  return `${unknown.join('、')}不是已确认的资料或卖点。请先在商品资料中确认，或改用已确认的文字`;
}

/** An image that a template draws has a headline, and one text of its own kind. */
function drawn(plan: ImageSlot, lines: string[], evidence: EvidenceData): ImageSlot | string {
  const { recipe = {} } = plan;
  const type = contentType(recipe);
  const body = lines.filter((line, index) => index > 0 || line !== recipe.text?.title).join('\n');
  const options = type ? evidenceOptions(type, evidence, body) : [];
  const option = options.find(({ text }) => isSameCopy(text, body));
  if (option) {
    const { needs_input: _input, needs_processing: _reason, ...ready } = plan;
    return withEvidence(ready, option);
  }
  const possible = options.length > 0 ? options.map(({ text }) => text) : [recipe.text?.body ?? ''];
  return `这张图片不能写“${body}”，可以写：${possible.slice(0, 5).join('、')}`;
}
