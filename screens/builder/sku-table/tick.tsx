import type { SkuRow } from './row-values.ts';

interface Props {
  row: SkuRow;
  selected: readonly string[];
  select(ids: string[]): void;
  editable: boolean;
}

/** The number is the one with which hints name the SKU, wherever its row is now. */
export function Tick({ row: { id, number, issues }, selected, select, editable }: Props) {
  const isTicked = selected.includes(id);
  return (
    <td className="sku-tick">
      <input
        type="checkbox"
        aria-label={`选择第 ${number} 个SKU`}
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
