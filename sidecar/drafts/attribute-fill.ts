import type {
  AttributeDefinition,
  AttributeFillRequest,
  AttributeSuggestion,
} from '../../contract/category-rules.ts';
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
  const suggestions = fields.flatMap(field => {
    const fact = evidence.find(fact => fact.field === field.name && isTaken(fact.value, field));
    if (!fact) return [];
    const { id: evidence_id, value } = fact;
    return [{ name: field.name, value, evidence_id, search_term: value, platform_candidate: value }];
  });
  const notice =
    suggestions.length > 0
      ? '已按确认过的商品事实填写，请核对'
      : '确认过的商品事实里没有这些属性，请手动填写';
  return modelAnswer({ suggestions, notice }, sidecar);
}

function isTaken(value: string, { options, options_complete, multiple }: AttributeDefinition): boolean {
  const values = multiple ? value.split('、') : [value];
  return !options_complete || values.every(value => options.includes(value));
}
