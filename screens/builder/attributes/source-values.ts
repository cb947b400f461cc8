import { useEffect, useEffectEvent, useRef } from 'react';
import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import type { Draft, DraftAttribute } from '../../../contract/listings/drafts.ts';
import { answerTo } from '../../../contract/products/attributes-from-facts.ts';
import { type AttributeState, takesOnlyOptions } from '../../../contract/readiness/index.ts';
import { same } from '../../kit/merge-changes.ts';
import type { ChangeForm } from '../draft-editor/index.ts';

/**
 * Where the marketplace takes only its own options, a value of the source product becomes the one that is meant: "PP" is
 * "塑料". A listing that the seller only looks at stays as it is.
 */
export function useMeantValues(
  { form, source_attributes = [] }: Draft,
  { scope, schema: { fields } }: AttributeState,
  editable: boolean,
  change: ChangeForm,
) {
  const shown = JSON.stringify([scope, form.attributes]);
  const opened = useRef(shown);
  const follow = useEffectEvent(() => {
    if (!editable || shown === opened.current) return;
    const isOfSource = (row: DraftAttribute) => source_attributes.some(source => same(source, row));
    const meant = (row: DraftAttribute) => {
      const field = fields.find(({ name }) => name === row.name);
      return field && takesOnlyOptions(field) && isOfSource(row) ? answerTo(field, row) : row;
    };
    const attributes = form.attributes?.map(meant);
    if (!same(attributes, form.attributes)) change({ attributes });
  });
  // While the listing is being filled, it can't be changed.
  useEffect(follow, [fields, shown, editable]);
}

/** Says so where the value was chosen for that of the source product. */
export function originIn(source: DraftAttribute[] = []) {
  return ({ name, value }: DraftAttribute, field?: AttributeDefinition): string | undefined => {
    const given = source.find(attribute => attribute.name === name);
    const isMeant = given && field && given.value !== value && answerTo(field, given).value === value;
    return isMeant ? '按来源商品选的，不对请改' : undefined;
  };
}
