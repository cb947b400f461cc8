import { listedOption } from '../../contract/listings/attribute-options.ts';
import type {
  AttributeDefinition,
  AttributeFillRequest,
  AttributeSuggestion,
} from '../../contract/listings/category-rules.ts';
import { requiredText } from '../../contract/payload.ts';
import { modelAnswer } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

/** Fills in the attributes that have the name of a confirmed fact. */
export function fillAttributes(
  request: AttributeFillRequest,
  sidecar: Sidecar,
): Promise<{ suggestions: AttributeSuggestion[]; notice: string }> {
  findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  const { fields, evidence } = request.context;
  const suggestions = fields.flatMap((field): AttributeSuggestion[] => {
    for (const { id: evidence_id, field: name, value: fact } of evidence) {
      const value = name === field.name ? takenValue(fact, field) : undefined;
      if (value) return [{ name, value, evidence_id, search_term: fact, platform_candidate: value }];
    }
    return [];
  });
  const notice =
    suggestions.length > 0
      ? '已按确认过的商品事实填写，请核对'
      : '确认过的商品事实里没有这些属性，请手动填写';
  return modelAnswer({ suggestions, notice }, sidecar);
}

/** What the marketplace takes for a fact: the fact itself, or the one of its own options that is meant. */
function takenValue(fact: string, { options, options_complete, multiple }: AttributeDefinition) {
  if (!options_complete) return fact;
  if (!multiple) return listedOption(fact, options);
  return fact.split('、').every(value => options.includes(value)) ? fact : undefined;
}
