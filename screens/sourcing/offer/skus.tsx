/*
 * Draws the SKU section of an offer: a toolbar, the choice by spec values, the list of rows and
 * the dialog that edits several rows. They share one set of ticked row keys, which the toolbar,
 * the spec values and the rows change without touching the offer itself. To alter the offer, a
 * button takes the ticked rows of its kind, asks the seller, and sends them as one batch through
 * `offer.change`. No copy of the rows is kept here, so a result shows once a new `preview` comes
 * in as a prop.
 */
import { memo, useCallback, useMemo, useState } from 'react';
import type { RowBatch, SourcingPreview } from '../../../contract/sourcing/preview.ts';
import { ActionButton, ask } from '../../kit/actions/index.ts';
import type { OpenOffer } from '../open-offer.ts';
import { BatchEdit } from './batch-edit.tsx';
import { Fold } from './fold.tsx';
import { SkuRows } from './sku-rows.tsx';
import { type SpecValue, specValues } from './spec-values.ts';

interface Props {
  offer: OpenOffer;
  preview: SourcingPreview;
  editable: boolean;
}

/** The SKUs of an offer: chosen one by one or by their specs, taken out, and changed together. */
export const Skus = memo(function Skus({ offer, preview, editable }: Props) {
  const { expanded_skus, active_sku_count, sku_limit, can_undo, undo } = preview;
  // Excluded rows go last, and each group keeps its order: A, B (excluded), C becomes A, C, B. The
  // memo returns the same array until `expanded_skus` is another one, so ticking a row doesn't
  // give `SkuRows` a new list.
  const rows = useMemo(
    () => [...expanded_skus.filter(row => !row.excluded), ...expanded_skus.filter(row => row.excluded)],
    [expanded_skus],
  );
  const [ticked, tick] = useState<ReadonlySet<string>>(new Set());
  // Ticks are kept as keys, so they outlast a new preview. A key whose row has gone may stay in
  // the set, but it is neither counted nor sent, because this list is built from the rows that
  // exist.
  const selected = rows.filter(({ row_key }) => ticked.has(row_key));
  const keysOf = (isExcluded: boolean) =>
    selected.filter(({ excluded }) => excluded === isExcluded).map(({ row_key }) => row_key);
  // With three active and two excluded rows ticked, 移出 sends three keys and 恢复 sends two.
  const [active, excluded] = [keysOf(false), keysOf(true)];
  const [isEditing, edit] = useState(false);
  const isOver = active_sku_count > sku_limit;
  const [wasOver, setWasOver] = useState(isOver);
  const [hasValues, showValues] = useState(isOver);
  // State is set while rendering, so React renders again before it shows anything, and the
  // comparison ends that after one pass. Only crossing the limit opens the values: a seller who
  // folds them while still over it isn't overruled by the next render. A count equal to the limit
  // isn't over.
  if (isOver !== wasOver) {
    setWasOver(isOver);
    // The values stay once there are few enough: the seller may still be at work with them.
    if (isOver) showValues(true);
  }

  // Starts from the latest set, so several calls in a row add up. The set is copied because React
  // skips an update that returns the same object.
  const toggle = useCallback((keys: string[], isTicked: boolean) => {
    tick(before => {
      const next = new Set(before);
      for (const key of keys)
        if (isTicked) next.add(key);
        else next.delete(key);
      return next;
    });
  }, []);

  /** Its button isn't busy meanwhile: it would be wider, and lose the focus. */
  function run(batch: RowBatch, title: string, content: string, okText: string): void {
    // `offer.change` puts a refusal into the offer's state and doesn't reject, so there is no
    // error to handle after it.
    void ask({ title, content, okText, cancelText: '取消' }).then(async agreed => {
      if (agreed) await offer.change({ batch });
    });
  }

  // For 全选 and 反选, which treat excluded rows differently. With A ticked, B not ticked and C
  // excluded, the first ticks all three and the second leaves only B.
  const choose = { size: 'small', disabled: !editable || rows.length === 0 } as const;
  // Without the right to edit no reason is given, since ticking a row wouldn't enable the button.
  const change = (keys: string[]) =>
    ({
      size: 'small',
      disabled: !editable || keys.length === 0,
      disabledReason: editable ? '请先勾选SKU' : undefined,
    }) as const;
  return (
    <section className="offer-skus" aria-label="SKU">
      <div className="offer-tools">
        <span className="offer-count">已选 {selected.length} 个SKU</span>
        <ActionButton {...choose} onClick={() => tick(new Set(rows.map(({ row_key }) => row_key)))}>
          全选
        </ActionButton>
        <ActionButton
          {...choose}
          onClick={() =>
            tick(new Set(rows.flatMap(row => (row.excluded || ticked.has(row.row_key) ? [] : row.row_key))))
          }
        >
          反选
        </ActionButton>
        <span className="offer-tools-gap" />
        <ActionButton
          {...change(active)}
          uiRole={isOver ? 'functional' : 'normal'}
          icon={null}
          onClick={() =>
            run(
              { operation: 'exclude', row_keys: active },
              `将移出 ${active.length} 个SKU`,
              '移出的SKU不会进入商品方案，之后可以恢复。',
              '移出',
            )
          }
        >
          移出
        </ActionButton>
        <ActionButton
          {...change(excluded)}
          onClick={() =>
            run(
              { operation: 'include', row_keys: excluded },
              `将恢复 ${excluded.length} 个SKU`,
              '恢复的SKU会进入商品方案。',
              '恢复',
            )
          }
        >
          恢复
        </ActionButton>
        <ActionButton {...change(active)} onClick={() => edit(true)}>
          批量修改
        </ActionButton>
        <ActionButton
          size="small"
          disabled={!editable || !can_undo}
          disabledReason={editable ? '没有可以撤销的批量操作' : undefined}
          onClick={() =>
            run(
              { operation: 'undo', row_keys: [] },
              `将撤销 ${undo?.count ?? 0} 个SKU的修改`,
              '之后在表里单独修改的内容也会一起撤销。',
              '撤销',
            )
          }
        >
          撤销
        </ActionButton>
        <Fold isOpen={hasValues} toggle={showValues}>
          按规格选择（{rows.length} 个 SKU）
        </Fold>
      </div>
      {hasValues && (
        <SpecValues levels={specValues(expanded_skus)} ticked={ticked} toggle={toggle} editable={editable} />
      )}
      <SkuRows rows={rows} offer={offer} ticked={ticked} toggle={toggle} editable={editable} />
      <BatchEdit
        open={isEditing}
        close={() => edit(false)}
        offer={offer}
        rows={selected.filter(({ excluded }) => !excluded)}
      />
    </section>
  );
});

interface ValuesProps {
  /**
   * The outer index is the position of the spec, shown counting from 1. Excluded rows are among
   * the keys too.
   */
  levels: SpecValue[][];
  ticked: ReadonlySet<string>;
  toggle(keys: string[], isTicked: boolean): void;
  editable: boolean;
}

/** A click on a value selects all SKUs that have it. */
function SpecValues({ levels, ticked, toggle, editable }: ValuesProps) {
  return (
    <div className="offer-specs">
      {levels.map((values, level) => (
        <div key={level} className="offer-values">
          <span>规格{level + 1}：</span>
          {values.map(({ value, keys }) => {
            // A value with two of its three rows ticked isn't chosen yet: a click ticks the third,
            // and the next click clears all three. `every` would be true for an empty list, but a
            // value is listed only when a row has it.
            const isChosen = keys.every(key => ticked.has(key));
            return (
              <button
                key={value}
                type="button"
                aria-pressed={isChosen}
                disabled={!editable}
                title={`${value}，${keys.length} 个SKU`}
                onClick={() => toggle(keys, !isChosen)}
              >
                {value}
              </button>
            );
          })}
        </div>
      ))}
    </div>
  );
}
