import { useEffect, useMemo, useState } from 'react';
import type { AttributeDefinition, AttributeRequest } from '../../../contract/listings/category-rules.ts';
import { readLater } from './attribute-rules.ts';

/** What each store requires in a category, by both. */
type Required = Record<string, AttributeDefinition[]>;

/**
 * The marketplace's questions, with what the listing's other stores require. The rules on screen are those of the first one,
 * and the check would refuse what only another one asks.
 */
export function useFieldsOfAllStores(
  fields: AttributeDefinition[],
  categories: string[],
  others: string[],
  pauseMs: number,
): AttributeDefinition[] {
  const [required, setRequired] = useState<Required>({});
  const wanted = JSON.stringify(others.map((store_id): AttributeRequest => ({ categories, store_id })));

  useEffect(() => {
    const requests: AttributeRequest[] = JSON.parse(wanted);
    const ends = requests.map(request =>
      readLater(request, pauseMs, ({ fields }) =>
        setRequired(known => ({
          ...known,
          [JSON.stringify(request)]: fields.filter(({ required }) => required),
        })),
      ),
    );
    return () => {
      for (const end of ends) end();
    };
  }, [wanted, pauseMs]);

  return useMemo(() => {
    const requests: AttributeRequest[] = JSON.parse(wanted);
    return withRequired(
      fields,
      requests.flatMap(request => required[JSON.stringify(request)] ?? []),
    );
  }, [fields, required, wanted]);
}

function withRequired(fields: AttributeDefinition[], required: AttributeDefinition[]): AttributeDefinition[] {
  const asked = new Map(required.map(field => [field.name, field]));
  if (asked.size === 0) return fields;
  const known = fields.map(field => (asked.delete(field.name) ? { ...field, required: true } : field));
  return [...known, ...asked.values()];
}
