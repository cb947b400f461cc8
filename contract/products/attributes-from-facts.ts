import { listedOption } from '../listings/attribute-options.ts';
import type { AttributeDefinition } from '../listings/category-rules.ts';
import type { DraftAttribute } from '../listings/drafts.ts';
import type { ProductFact } from './preparation.ts';

/** The fact that only repeats the product's name. */
export const PRODUCT_NAME = 'product-name';

/** The fact with all that the seller has written about the product. */
const WHOLE_TEXT = 'material-text';

/** Confirmed facts that can be the value of an attribute. */
export function knownProperties({ preparation }: { preparation: { facts?: ProductFact[] } }) {
  return (preparation.facts ?? [])
    .filter(({ id, status, matrix }) => {
      return status === 'confirmed' && !matrix && id !== PRODUCT_NAME && id !== WHOLE_TEXT;
    })
    .map(({ field, value }): DraftAttribute => ({ name: field, value }));
}

/** The facts that answer what the marketplace asks, where there is no answer yet. */
export function answersFromFacts(
  fields: AttributeDefinition[],
  answered: DraftAttribute[],
  facts: DraftAttribute[],
): DraftAttribute[] {
  return fields.flatMap(field => {
    const fact = facts.find(({ name }) => name === field.name);
    return fact && !answered.some(({ name }) => name === field.name) ? answerTo(field, fact) : [];
  });
}

/** Where the marketplace takes only its own options, the one that is meant counts: “ABS、软胶” is “塑料”. */
export function answerTo(
  { options, options_complete, multiple }: AttributeDefinition,
  fact: DraftAttribute,
): DraftAttribute {
  const option = options_complete && !multiple && listedOption(fact.value, options);
  return option ? { ...fact, value: option } : fact;
}
