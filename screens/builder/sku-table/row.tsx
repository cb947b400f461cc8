import { type CSSProperties, memo, useRef } from 'react';
import type { DraftAsset } from '../../../contract/drafts.ts';
import { typedSpecValue } from '../../../contract/listing-texts.ts';
import { typedPrice } from '../../../contract/money.ts';
import { ImageCell } from './image-cell.tsx';
import type { SkuTableItem, SpecField } from './item.ts';
import type { SkuLine } from './rows.ts';
import { TextCell } from './text-cell.tsx';
import { typedQuantity, typedStock } from './typed-counts.ts';

/** Why a value can't be filled in yet. */
const WITHOUT_NAME = '先选规格名称';

/** More rows than are in sight at once. */
const LONG_GROUP = 10;

/** What a row can do. The same functions for all rows and all the time, so that a row renders only for its content. */
export interface SkuWork {
  /** The images that a row can have now. */
  assets(): DraftAsset[];
  /** The rows that share the row's cell in the first column at this moment. */
  sharing(id: string): readonly string[];
  setText(ids: readonly string[], field: SpecField, text: string): void;
  set(id: string, values: Record<string, unknown>): void;
  remove(id: string): void;
  pickImages(id: string): void;
}

interface Props {
  item: SkuTableItem;
  line: SkuLine;
  /** So many rows share the first cell; 0 when it belongs to a row above. */
  span: number;
  asset: DraftAsset | undefined;
  editable: boolean;
  hasSpec1: boolean;
  hasSpec2: boolean;
  canPick: boolean;
  /** Images come from the image plan alone. */
  imagePlanOnly: boolean;
  last: boolean;
  work: SkuWork;
}

/** The cells of a row behind its tick. */
export const SkuCells = memo(
  function SkuCells({ item, line, span, asset, editable, work, ...props }: Props) {
    const { id, planned } = line;
    const field = { sku: id, disabled: !editable };
    return (
      <>
        {span > 0 && (
          <td
            className={span > LONG_GROUP ? 'sku-first sku-first-long' : 'sku-first'}
            rowSpan={span}
            style={{ '--rows': span } as CSSProperties}
          >
            <SharedCell line={line} editable={editable} hasSpec={props.hasSpec1} work={work} />
          </td>
        )}
        <td className="sku-second">
          <TextCell
            {...field}
            column="规格二"
            value={line.value2}
            title={line.value2}
            disabled={!editable || !props.hasSpec2}
            placeholder={editable && !props.hasSpec2 ? WITHOUT_NAME : undefined}
            send={text => work.setText([id], 'value2', typedSpecValue(text))}
          />
        </td>
        <td className="sku-price">
          <TextCell
            {...field}
            column="价格"
            inputMode="decimal"
            value={line.price}
            send={text => work.set(id, { price: text.trim() ? typedPrice(text) : null })}
          />
        </td>
        <td className="sku-stock">
          <TextCell
            {...field}
            column="库存"
            inputMode="numeric"
            value={line.stock}
            send={text => work.set(id, { stock: typedStock(text) })}
          />
        </td>
        {planned && <PlannedColumns line={line} planned={planned} editable={editable} work={work} />}
        <td className="sku-image">
          {props.imagePlanOnly && !line.image ? (
            <span className="sku-placeholder">由图片规划生成</span>
          ) : (
            <ImageCell
              sku={id}
              asset={asset}
              editable={editable}
              draft={item}
              assets={work.assets}
              pick={props.canPick ? () => work.pickImages(id) : undefined}
              choose={image => work.set(id, { image })}
            />
          )}
        </td>
        <td className="sku-code">
          <TextCell
            {...field}
            column="SKU编码"
            placeholder={line.usualCode}
            value={line.code}
            send={code => work.set(id, { code })}
          />
        </td>
        <td className="sku-action">
          <button
            type="button"
            className="sku-remove"
            aria-label="移除该规格"
            disabled={!editable || props.last}
            onClick={event => {
              focusNeighbour(event.currentTarget);
              work.remove(id);
            }}
          >
            移除
          </button>
        </td>
      </>
    );
  },
  (before, after) => before.item.id === after.item.id && content(before) === content(after),
);

/** What a row shows, apart from the draft around it. Every saved edit brings new objects with the same content. */
function content({ item, ...shown }: Props): string {
  return JSON.stringify(shown);
}

/** Keeps the cursor in the table when the row under it goes. */
function focusNeighbour(button: HTMLButtonElement): void {
  const row = button.closest('tr');
  const neighbour = row?.nextElementSibling ?? row?.previousElementSibling;
  neighbour?.querySelector<HTMLButtonElement>('.sku-remove')?.focus();
}

interface SharedCellProps extends Pick<Props, 'line' | 'editable' | 'work'> {
  hasSpec: boolean;
}

/** The first value, for all rows that share it. What is typed goes to the rows that the cell spanned when that began. */
function SharedCell({ line, editable, hasSpec, work }: SharedCellProps) {
  const rows = useRef<readonly string[]>(null);
  return (
    <TextCell
      sku={line.id}
      column="规格一"
      value={line.value1}
      title={line.value1}
      disabled={!editable || !hasSpec}
      placeholder={editable && !hasSpec ? WITHOUT_NAME : undefined}
      onFocus={() => {
        rows.current = work.sharing(line.id);
      }}
      onInput={() => {
        rows.current ??= work.sharing(line.id);
      }}
      send={text => {
        work.setText(rows.current ?? [line.id], 'value1', typedSpecValue(text));
        // With another value, the cell may span other rows.
        rows.current = null;
      }}
    />
  );
}

interface PlannedProps extends Pick<Props, 'line' | 'editable' | 'work'> {
  planned: NonNullable<SkuLine['planned']>;
}

function PlannedColumns({ line: { id }, planned, editable, work }: PlannedProps) {
  const field = (name: keyof typeof planned.guessed) => ({
    sku: id,
    disabled: !editable,
    value: planned[name],
    ...(planned.guessed[name] && { 'data-guessed': true, title: '自动识别的内容，请核对' }),
  });
  return (
    <>
      <td className="sku-source">
        <TextCell
          {...field('specification')}
          column="来源规格"
          send={text => work.set(id, { source_specification: text || undefined })}
        />
      </td>
      <td className="sku-quantity">
        <div>
          <TextCell
            {...field('quantity')}
            column="销售数量"
            placeholder="数量"
            inputMode="numeric"
            send={text => work.set(id, { source_quantity: text.trim() ? typedQuantity(text) : undefined })}
          />
          <TextCell
            {...field('unit')}
            column="单位"
            placeholder="单位"
            maxLength={16}
            send={text => work.set(id, { source_unit: text || undefined })}
          />
        </div>
      </td>
      <td className="sku-depicted">
        <span data-guessed={planned.depicted ? undefined : true}>{planned.depicted || '未识别'}</span>
      </td>
    </>
  );
}
