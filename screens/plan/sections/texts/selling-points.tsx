/*
 * Edits the selling points of a listing as rows with a checkbox, a text field and the facts that
 * the point rests on. The points belong to the caller: a change builds a new array and hands it
 * over, while the row whose facts are being chosen is the only local state. Unchecking a row
 * leaves it in the array, so it can be checked again until keptPoints drops it for saving.
 */
import { Checkbox, Input, Select } from 'antd';
import { useState } from 'react';
import type { SellingPoint } from '../../../../contract/images/planned-image.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import { RowButton } from '../../../kit/page/index.ts';

/** A selling point in the editor. One that isn't selected is left out when the seller saves. */
export interface EditedPoint extends SellingPoint {
  /**
   * Undefined counts as selected, so points that come from the listing need no flag.
   */
  selected?: boolean;
}

/**
 * Drops unselected and blank points, then takes off the flag that only the editor knows. Of the
 * texts "a", " " and an unselected "b", only "a" is kept. The texts themselves aren't trimmed.
 */
export function keptPoints(points: EditedPoint[]): SellingPoint[] {
  const kept = points.filter(({ text, selected }) => selected !== false && text.trim());
  return kept.map(({ selected: _, ...point }) => point);
}

/** What a selling point rests on, in a line. */
export function factsText(ids: readonly string[], facts: ProductFact[]): string | undefined {
  // Follows the order of the facts, not of the ids. An id without a fact is passed over.
  const known = facts.filter(({ id }) => ids.includes(id));
  return known.length > 0
    ? `依据：${known.map(({ field, value }) => `${field} ${value}`).join('；')}`
    : undefined;
}

function FactTags({ ids, facts }: { ids: readonly string[]; facts: ProductFact[] }) {
  return facts
    .filter(({ id }) => ids.includes(id))
    .map(({ id, field, value }) => (
      <span key={id} className="copy-fact" title={`${field}：${value}`}>
        {field}
      </span>
    ));
}

interface Props {
  points: EditedPoint[];
  facts: ProductFact[];
  editable: boolean;
  /** The seller has just opened the editor. */
  focused: boolean;
  change(points: EditedPoint[]): void;
}

export function SellingPointsEditor({ points, facts, editable, focused, change }: Props) {
  /** The point whose facts are being chosen. */
  const [opened, open] = useState<number | null>(null);
  // Only confirmed facts can be picked or get a tag. The button below counts fact_ids instead,
  // whether their facts are confirmed or not.
  const confirmed = facts.filter(({ status }) => status === 'confirmed');
  const options = confirmed.map(({ id, field, value }) => ({ value: id, label: `${field}：${value}` }));
  // The index is both the row's key and its address in set. It stays valid because the editor
  // never removes or reorders rows.
  const rows = points.map((point, index) => ({ ...point, index, name: `卖点 ${index + 1}` }));
  // Merges the part into one point and passes the others on as they are, so the caller gets the
  // whole list each time.
  const set = (index: number, part: Partial<EditedPoint>) =>
    change(points.map((point, at) => (at === index ? { ...point, ...part } : point)));

  return (
    <>
      {rows.map(({ index, name, text, fact_ids, selected = true }) => (
        <div key={index} className="copy-point">
          <Checkbox
            aria-label={`保留${name}`}
            checked={selected}
            disabled={!editable}
            onChange={event => set(index, { selected: event.target.checked })}
          />
          <Input
            aria-label={name}
            value={text}
            // A point that was just added is typed next.
            autoFocus={focused && (index === 0 || !text)}
            disabled={!editable || !selected}
            onChange={event => set(index, { text: event.target.value })}
          />
          {opened === index ? (
            <Select
              mode="multiple"
              autoFocus
              defaultOpen
              aria-label={`${name} 事实来源`}
              placeholder="选择已确认的事实"
              optionFilterProp="label"
              value={fact_ids}
              options={options}
              disabled={!editable}
              onChange={fact_ids => set(index, { fact_ids })}
              onBlur={() => open(null)}
            />
          ) : (
            <div className="copy-point-facts">
              <FactTags ids={fact_ids} facts={confirmed} />
              <RowButton
                aria-label={`选择${name}的依据`}
                disabled={!editable || !selected}
                onClick={() => open(index)}
              >
                {fact_ids.length > 0 ? '更换' : '选依据'}
              </RowButton>
            </div>
          )}
        </div>
      ))}
    </>
  );
}
