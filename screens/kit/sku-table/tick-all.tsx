interface Props {
  label: string;
  /** How many rows there are, and how many of them are ticked. */
  rows: number;
  ticked: number;
  editable: boolean;
  tick(isTicked: boolean): void;
}

/** In the head of a table: ticks all of its rows, or none. */
export function TickAll({ label, rows, ticked, editable, tick }: Props) {
  const all = rows > 0 && ticked === rows;
  return (
    <th className="sku-tick">
      <input
        type="checkbox"
        aria-label={label}
        checked={all}
        ref={box => {
          if (box) box.indeterminate = !all && ticked > 0;
        }}
        disabled={!editable}
        onChange={() => tick(!all)}
      />
    </th>
  );
}
