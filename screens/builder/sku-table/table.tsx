/*
 * Draws the SKUs as one table whose order comes from the groups, while the contents of each row
 * are looked up by id in the rows. A group is a run of rows that share a spanning cell, so both
 * must describe the same set of SKUs. The table holds no state: ticks, spec names and cell edits
 * all go out through callbacks, and the new values come back as props.
 */
import type { ReactNode } from 'react';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { goSideways, TickAll } from '../../kit/sku-table/index.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import type { SkuTableItem } from './item.ts';
import { type RowActions, SkuCells } from './row-cells.tsx';
import type { RowGroup } from './row-order.ts';
import type { SkuRow } from './row-values.ts';
import { type OfferedNames, SpecNameChoice } from './spec-names.tsx';
import { Tick } from './tick.tsx';

interface Props {
  item: SkuTableItem;
  rows: SkuRow[];
  groups: RowGroup[];
  specs: Specs;
  editable: boolean;
  /** The seller's own prices count. */
  ownPrices: boolean;
  canPick: boolean;
  /**
   * When given, its result fills the image column and the row's own image cell is switched off
   * through hasImage, so that a row has just one of them.
   */
  photoOf?(sku: string): ReactNode;
  /** The table has only texts and prices. */
  textsOnly: boolean;
  /** Null while the seller can't tick SKUs. */
  selected: readonly string[] | null;
  /**
   * Takes the complete new selection, not a change to it: the box in the head passes every id or
   * an empty list.
   */
  select(ids: string[]): void;
  actions: RowActions;
}

/**
 * Spread as a whole into SpecNameChoice, so these fields must keep the names of its props.
 */
interface Specs {
  form: DraftForm;
  offered: OfferedNames;
  change: ChangeForm;
  /**
   * With it, giving up a spec goes through here without a question. Without it, the seller is
   * asked first if any SKU has text for that spec.
   */
  apply?: ChangeForm;
}

/** A plain HTML table, because the kit's table is slow with a hundred rows of fields. */
export function SkuTable(props: Props) {
  const { item, rows, groups, specs, selected, select, editable, photoOf, textsOnly, actions } = props;
  // The groups carry only ids, and the map saves a search through all rows for each of them.
  const rowsById = new Map(rows.map(row => [row.id, row]));
  // One row with planned cells is enough to open the three planned columns for the whole table.
  const planned = !textsOnly && rows.some(row => row.planned);

  return (
    <div className="sku-scroll">
      <table
        className={`sku-table ${planned ? 'sku-table-planned' : ''} ${textsOnly ? 'sku-table-texts' : ''}`}
        onKeyDown={goSideways}
      >
        <thead>
          <tr>
            {selected && (
              <TickAll
                label="选择全部SKU"
                rows={rows.length}
                ticked={rows.filter(({ id }) => selected.includes(id)).length}
                editable={editable}
                tick={isTicked => select(isTicked ? rows.map(({ id }) => id) : [])}
              />
            )}
            <th className="sku-image">{photoOf ? '照片' : 'SKU图'}</th>
            <th className="sku-first">
              <SpecHead spec="spec1" specs={specs} editable={editable} textsOnly={textsOnly} />
            </th>
            <th className="sku-second">
              <SpecHead spec="spec2" specs={specs} editable={editable} textsOnly={textsOnly} />
            </th>
            {planned && (
              <>
                <th className="sku-source">来源规格</th>
                <th className="sku-quantity">销售数量</th>
                <th className="sku-depicted">照片里几个</th>
              </>
            )}
            <th className="sku-price">价格（元）</th>
            {!textsOnly && (
              <>
                <th className="sku-stock">库存</th>
                <th className="sku-code">SKU编码</th>
                <th className="sku-action">操作</th>
              </>
            )}
          </tr>
        </thead>
        <tbody>
          {groups.flatMap(group =>
            group.map((id, place) => {
              // An id without a row draws nothing, but it still counts in the group's length, from
              // which the span is taken. Callers therefore pass groups without absent ids.
              const row = rowsById.get(id);
              if (!row) return null;
              // The first row of a group gets the group's length as its span and the others get 0:
              // three SKUs give 3, 0, 0. An asset marked unused is not handed on, even when the
              // row still names it.
              return (
                <tr key={id} id={`builder-edit-sku-${id}`} data-sku-id={id} title={row.issues || undefined}>
                  {selected && <Tick row={row} selected={selected} select={select} editable={editable} />}
                  {photoOf && <td className="sku-image">{photoOf(id)}</td>}
                  <SkuCells
                    item={item}
                    row={row}
                    span={place === 0 ? group.length : 0}
                    asset={item.assets.find(({ id, category }) => id === row.image && category !== 'unused')}
                    editable={editable}
                    ownPrices={props.ownPrices}
                    hasSpec2={Boolean(specs.form.spec2)}
                    hasImage={!photoOf}
                    canPick={props.canPick}
                    textsOnly={textsOnly}
                    last={rows.length === 1}
                    actions={actions}
                  />
                </tr>
              );
            }),
          )}
        </tbody>
      </table>
    </div>
  );
}

interface SpecHeadProps extends Pick<Props, 'specs' | 'editable' | 'textsOnly'> {
  spec: 'spec1' | 'spec2';
}

/** Who only reads the texts needs no choice, as long as there is a name. */
function SpecHead({ spec, specs, editable, textsOnly }: SpecHeadProps) {
  // Without a name the choice appears even in the texts-only table, since a missing name has to be
  // filled in somewhere.
  const name = specs.form[spec];
  return textsOnly && name ? name : <SpecNameChoice {...specs} spec={spec} editable={editable} />;
}
