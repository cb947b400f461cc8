import { type SyntheticEvent, useState } from 'react';

/**
 * The rows of a table in their order. While the pointer or the focus is among them, they keep their places. Otherwise the
 * next click could be for another row than the seller means.
 */
export function useStandingRows<T extends { id: string }>(rows: readonly T[]) {
  const [places, setPlaces] = useState<readonly string[] | null>(null);
  const placeOf = ({ id }: T) => {
    const place = places?.indexOf(id) ?? -1;
    return place < 0 ? rows.length : place;
  };
  const enter = () => setPlaces(places ?? rows.map(({ id }) => id));
  const leave = ({ currentTarget }: SyntheticEvent) => {
    if (!currentTarget.matches(':hover') && !currentTarget.contains(document.activeElement)) setPlaces(null);
  };
  return {
    rows: places ? rows.toSorted((one, other) => placeOf(one) - placeOf(other)) : rows,
    area: { onMouseEnter: enter, onMouseLeave: leave, onFocus: enter, onBlur: leave },
  };
}
