import type { AttributeField } from './attribute-rows.ts';

/** The order on screen. Optional fields are below the others, in a closed section. */
export interface Arrangement {
  main: AttributeField[];
  optional: AttributeField[];
}

/**
 * Puts the empty rows first, then the others, and at last what the marketplace asks for. So no row moves when the
 * marketplace's rules arrive. While the seller is in one of the fields, all fields keep their places (`held`), and new ones
 * come at the end. With `foldsFilled`, optional ones are folded also when they have a value.
 */
export function arrangeFields(
  fields: AttributeField[],
  held: Arrangement | null,
  foldsFilled = false,
): Arrangement {
  const wasOptional = new Set(held?.optional.map(({ key }) => key));
  const places = new Map(held?.main.map(({ key }, place) => [key, place]));
  const isOptional = ({ key, row, definition }: AttributeField) => {
    if (wasOptional.has(key) || places.has(key)) return wasOptional.has(key);
    const isShown = row && !(foldsFilled && definition);
    return !(isShown || definition?.required || definition?.important);
  };
  const place = ({ key, row, definition }: AttributeField) => {
    if (held) return places.get(key) ?? places.size;
    if (row) return row.value === '' ? 0 : 1;
    return definition?.required ? 2 : 3;
  };
  return {
    main: fields.filter(field => !isOptional(field)).toSorted((one, other) => place(one) - place(other)),
    optional: fields.filter(isOptional),
  };
}
