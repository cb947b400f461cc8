import type { AttributeDefinition } from '../../../contract/category-rules.ts';
import type { DraftAttribute } from '../../../contract/drafts.ts';

/** The suggested values for each attribute: first those of the source product, then those of the marketplace. */
export function proposedValues(
  source: DraftAttribute[] | undefined,
  definitions: AttributeDefinition[],
): Map<string, string[]> {
  const proposals = [
    ...(source ?? []).map(({ name, value }) => ({ name, options: [value] })),
    ...definitions,
  ];
  const byName = Map.groupBy(proposals, ({ name }) => name);
  return new Map(
    [...byName].map(([name, same]) => [name, [...new Set(same.flatMap(({ options }) => options))]]),
  );
}
