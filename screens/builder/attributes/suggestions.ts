import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import type { DraftAttribute } from '../../../contract/listings/drafts.ts';
import { takesOnlyOptions } from '../../../contract/readiness/index.ts';

/**
 * The suggested values for each attribute: first those of the source product, as far as the marketplace takes them, then its
 * own.
 */
export function proposedValues(
  source: DraftAttribute[] | undefined,
  definitions: AttributeDefinition[],
): Map<string, string[]> {
  const isTaken = ({ name, value }: DraftAttribute) =>
    definitions.every(
      field => field.name !== name || !takesOnlyOptions(field) || field.options.includes(value),
    );
  const proposals = [
    ...(source ?? []).filter(isTaken).map(({ name, value }) => ({ name, options: [value] })),
    ...definitions,
  ];
  const byName = Map.groupBy(proposals, ({ name }) => name);
  return new Map(
    [...byName].map(([name, same]) => [name, [...new Set(same.flatMap(({ options }) => options))]]),
  );
}
