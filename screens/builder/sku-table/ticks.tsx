/*
 * Tick boxes for choosing SKUs, one in the table's head and one for each row. Both derive their
 * state from the same list of selected ids and answer a click with a complete new list, so the
 * parent alone holds the selection.
 */
import type { SkuRow } from './row-values.ts';

interface TickAllProps {
  rows: SkuRow[];
  selected: readonly string[];
  select(ids: string[]): void;
  editable: boolean;
}

/** In the head of the table. */
export function TickAll({ rows, selected, select, editable }: TickAllProps) {
  // Counted over the rows, so selected ids that have no row here can't make the box look full.
  const ticked = rows.filter(({ id }) => selected.includes(id)).length;
  const all = rows.length > 0 && ticked === rows.length;
  return (
    <th className="sku-tick">
      <input
        type="checkbox"
        aria-label="选择全部规格"
        checked={all}
        ref={box => {
          // HTML has no attribute for the half-ticked state, so it is set on the element. With 2
          // of 5 ticked the box is half-ticked, and a click selects all 5.
          if (box) box.indeterminate = !all && ticked > 0;
        }}
        disabled={!editable}
        onChange={() => select(all ? [] : rows.map(({ id }) => id))}
      />
    </th>
  );
}

interface TickProps extends Omit<TickAllProps, 'rows'> {
  row: SkuRow;
}

/** The number is the one with which hints name the SKU, wherever its row is now. */
export function Tick({ row: { id, number, issues }, selected, select, editable }: TickProps) {
  // A newly ticked id goes to the end, so the list follows the order of ticking, not of the rows.
  const isTicked = selected.includes(id);
  return (
    <td className="sku-tick">
      <input
        type="checkbox"
        aria-label={`选择第${number}个SKU`}
        data-sku-id={id}
        tabIndex={-1}
        checked={isTicked}
        disabled={!editable}
        onChange={() => select(isTicked ? selected.filter(other => other !== id) : [...selected, id])}
      />
      <span className="sku-number" data-marked={issues !== '' || undefined}>
        {number}
      </span>
    </td>
  );
}
