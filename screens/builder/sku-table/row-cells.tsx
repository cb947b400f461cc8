import { type ComponentProps, type CSSProperties, memo, useRef } from 'react';
import type { DraftAsset, DraftSku } from '../../../contract/listings/drafts.ts';
import { typedSpecValue } from '../../../contract/listings/emoji-and-length.ts';
import { typedPrice } from '../../../contract/money.ts';
import { describedCell, TextCell } from '../../kit/sku-table/index.ts';
import { typedQuantity, typedStock } from '../../kit/typed-counts.ts';
import { forgetTyping } from '../../kit/unsaved-texts.ts';
import { ImageCell } from './image-cell.tsx';
import type { SkuTableItem, SpecField } from './item.ts';
import type { SkuRow } from './row-values.ts';

/** Where the seller can paste several cells. Only a listing without a plan has this section. */
const INSTEAD_OF_CELLS = '请用下方的“从表格批量添加SKU”';

/** In larger groups, the shared value stays in sight while its rows scroll. Each such cell costs time with every key. */
const LONG_GROUP = 5;

/** What the seller can do in a row. These functions never change, so a row is drawn again only for a new content. */
export interface RowActions {
  /** The images that a row can have now. */
  assets(): DraftAsset[];
  /** The ids of all rows that share a cell in the first column with this row now. */
  rowsOfCell(id: string): readonly string[];
  setText(ids: readonly string[], field: SpecField, text: string): void;
  set(id: string, values: Partial<DraftSku>): void;
  remove(id: string): void;
  pickImages(id: string): void;
}

interface Props {
  item: SkuTableItem;
  row: SkuRow;
  /** The number of rows that share the first cell; 0 when the cell belongs to a row above. */
  span: number;
  asset: DraftAsset | undefined;
  editable: boolean;
  ownPrices: boolean;
  /** The SKUs have a second text. */
  hasSpec2: boolean;
  /** Otherwise the page shows a photo in its place. */
  hasImage: boolean;
  /** Otherwise images come from the image plan alone. */
  canPick: boolean;
  /** There are no columns behind the price. */
  textsOnly: boolean;
  last: boolean;
  actions: RowActions;
}

/** All cells of a row except its checkbox. */
export const SkuCells = memo(
  function SkuCells({ item, row, span, asset, editable, actions, ...props }: Props) {
    const { id, number, marks, planned } = row;
    const insteadOfCells = item.preparation ? undefined : INSTEAD_OF_CELLS;
    const field = { sku: id, number, disabled: !editable, insteadOfCells };
    return (
      <>
        {props.hasImage && (
          <td className="sku-image">
            <ImageCell
              sku={id}
              number={number}
              mark={marks.image}
              asset={asset}
              editable={editable}
              isPlanned={!props.canPick && !row.image}
              draft={item}
              assets={actions.assets}
              pick={props.canPick ? () => actions.pickImages(id) : undefined}
              choose={image => actions.set(id, { image })}
            />
          </td>
        )}
        {span > 0 && (
          <td
            className={span > LONG_GROUP ? 'sku-first sku-first-long' : 'sku-first'}
            rowSpan={span > 1 ? span : undefined}
            style={{ '--rows': span } as CSSProperties}
          >
            <SharedCell row={row} editable={editable} insteadOfCells={insteadOfCells} actions={actions} />
          </td>
        )}
        <td className="sku-second">
          <TextCell
            {...field}
            column="规格二"
            value={row.value2}
            mark={marks.value2}
            title={row.value2}
            // Most products have one spec. Its text is followed by the price.
            tabIndex={props.hasSpec2 || row.value2 ? undefined : -1}
            send={text => actions.setText([id], 'value2', typedSpecValue(text))}
          />
        </td>
        {planned && !props.textsOnly && (
          <PlannedColumns row={row} planned={planned} editable={editable} actions={actions} />
        )}
        <td className="sku-price">
          <TextCell
            {...field}
            column="价格"
            inputMode="decimal"
            value={row.price}
            mark={marks.price}
            disabled={!editable || !props.ownPrices}
            title={props.ownPrices ? undefined : '价格由计价方式算出'}
            send={text => actions.set(id, { price: text.trim() ? typedPrice(text) : null })}
          />
        </td>
        {!props.textsOnly && (
          <LastColumns row={row} editable={editable} actions={actions} field={field} last={props.last} />
        )}
      </>
    );
  },
  (before, after) => before.item.id === after.item.id && content(before) === content(after),
);

/** What a row shows, as a text. After every save the objects are new, but mostly say the same. */
function content({ item, ...shown }: Props): string {
  return JSON.stringify(shown);
}

interface LastProps extends Pick<Props, 'row' | 'editable' | 'last' | 'actions'> {
  field: Pick<ComponentProps<typeof TextCell>, 'sku' | 'number' | 'disabled' | 'insteadOfCells'>;
}

function LastColumns({ row, field, editable, last, actions }: LastProps) {
  const { id, marks } = row;
  return (
    <>
      <td className="sku-stock">
        <TextCell
          {...field}
          column="库存"
          inputMode="numeric"
          value={row.stock}
          mark={marks.stock}
          send={text => actions.set(id, { stock: typedStock(text) })}
        />
      </td>
      <td className="sku-code">
        <TextCell
          {...field}
          column="SKU编码"
          placeholder={row.usualCode}
          value={row.code}
          mark={marks.code}
          send={code => actions.set(id, { code })}
        />
      </td>
      <td className="sku-action">
        <button
          type="button"
          className="sku-remove"
          aria-label="移除该规格"
          tabIndex={-1}
          disabled={!editable || last}
          aria-description={describedCell(row.number)}
          onClick={event => {
            // The second click of a double click meets the next row, which has moved up.
            if (event.detail > 1) return;
            focusNeighbour(event.currentTarget);
            forgetRow(event.currentTarget.closest('tr'));
            actions.remove(id);
          }}
        >
          移除
        </button>
      </td>
    </>
  );
}

/** Keeps the focus in the table when its row is removed. The only row that is left can't be removed. */
function focusNeighbour(button: HTMLButtonElement): void {
  const row = button.closest('tr');
  const neighbour = row?.nextElementSibling ?? row?.previousElementSibling;
  const isLast = row?.parentElement?.childElementCount === 2;
  neighbour?.querySelector<HTMLElement>(isLast ? '[data-column]:enabled' : '.sku-remove')?.focus();
}

/** Nobody has to correct a refused text of a row that is removed. A cell that several rows share stays with the others. */
function forgetRow(row: HTMLTableRowElement | null): void {
  for (const cell of row?.cells ?? []) if (cell.rowSpan === 1) forgetTyping(cell);
}

interface SharedCellProps extends Pick<Props, 'row' | 'editable' | 'actions'> {
  insteadOfCells?: string;
}

/** The first value, for all rows that share it. A new text goes to the rows that shared it when the typing began. */
function SharedCell({ row, editable, insteadOfCells, actions }: SharedCellProps) {
  const rows = useRef<readonly string[]>(null);
  return (
    <TextCell
      sku={row.id}
      number={row.number}
      column="规格一"
      value={row.value1}
      mark={row.marks.value1}
      title={row.value1}
      disabled={!editable}
      insteadOfCells={insteadOfCells}
      onFocus={() => {
        rows.current = actions.rowsOfCell(row.id);
      }}
      onInput={() => {
        rows.current ??= actions.rowsOfCell(row.id);
      }}
      send={text => {
        actions.setText(rows.current ?? [row.id], 'value1', typedSpecValue(text));
        // With the new value, other rows may share the cell.
        rows.current = null;
      }}
    />
  );
}

interface PlannedProps extends Pick<Props, 'row' | 'editable' | 'actions'> {
  planned: NonNullable<SkuRow['planned']>;
}

function PlannedColumns({ row: { id, number }, planned, editable, actions }: PlannedProps) {
  const field = (name: keyof typeof planned.guessed) => ({
    sku: id,
    number,
    disabled: !editable,
    value: planned[name],
    'data-marked': planned[name] === '' || undefined,
    ...(planned.guessed[name] && { 'data-guessed': true, title: '自动识别的内容，请核对' }),
  });
  return (
    <>
      <td className="sku-source">
        <TextCell
          {...field('specification')}
          column="来源规格"
          send={text => actions.set(id, { source_specification: text || undefined })}
        />
      </td>
      <td className="sku-quantity">
        <div>
          <TextCell
            {...field('quantity')}
            column="销售数量"
            placeholder="数量"
            inputMode="numeric"
            send={text => actions.set(id, { source_quantity: text.trim() ? typedQuantity(text) : undefined })}
          />
          <TextCell
            {...field('unit')}
            column="单位"
            placeholder="单位"
            maxLength={16}
            send={text => actions.set(id, { source_unit: text || undefined })}
          />
        </div>
      </td>
      <td className="sku-depicted">
        <span data-guessed={planned.depicted ? undefined : true}>{planned.depicted || '未识别'}</span>
      </td>
    </>
  );
}
