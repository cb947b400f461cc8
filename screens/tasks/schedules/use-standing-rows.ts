import { type SyntheticEvent, useState } from 'react';

interface Row {
  id: string;
}

/**
 * The rows of a table in their order. While the pointer or the focus is in the area, they keep their places. Otherwise the
 * next click could be for another row than the seller means.
 */
export function useStandingRows<T extends Row>(rows: readonly T[] | null) {
  const [places, setPlaces] = useState<readonly string[] | null>(null);
  const enter = () => setPlaces(places ?? rows?.map(({ id }) => id) ?? null);
  const leave = ({ currentTarget }: SyntheticEvent) => {
    if (!currentTarget.matches(':hover') && !currentTarget.contains(document.activeElement)) setPlaces(null);
  };
  return {
    rows: rows && places ? inPlaces(rows, places) : rows,
    area: { onMouseEnter: enter, onMouseLeave: leave, onFocus: enter, onBlur: leave },
  };
}

/** New rows come last. */
function inPlaces<T extends Row>(rows: readonly T[], places: readonly string[]): T[] {
  const placeOf = ({ id }: Row) => (places.includes(id) ? places.indexOf(id) : places.length);
  return rows.toSorted((one, other) => placeOf(one) - placeOf(other));
}
