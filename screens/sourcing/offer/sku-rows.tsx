/*
 * Draws the SKU table and turns what is typed in its cells into edits of single rows. A cell's
 * text is parsed here, sent through offer.correct under the row's key, and comes back as a new row
 * in the props. SkuRows works out what depends on several rows, such as repeats and likeness to
 * the row above, and passes it down as plain flags. This keeps SkuRow memoized: a row is drawn
 * again only when its own props change. Ticks belong to the caller, which gets them through
 * toggle.
 */
import { memo, useCallback } from 'react';
import { LONGEST_SPEC_VALUE } from '../../../contract/limits.ts';
import { amountText, isLoss, typedNumber } from '../../../contract/money.ts';
import type { Amount, ListedRow, RowEdit } from '../../../contract/sourcing/preview.ts';
import { goSideways, TextCell, TickAll } from '../../kit/sku-table/index.ts';
import type { OpenOffer } from '../open-offer.ts';

/** In yuan. From here on, an amount needs a wider column. */
const LARGE = 10_000;

/** There is room for no more beside a price. */
const LOSS_MARK = '亏';

interface Props {
  offer: OpenOffer;
  rows: ListedRow[];
  ticked: ReadonlySet<string>;
  toggle(keys: string[], isTicked: boolean): void;
  editable: boolean;
}

/** The rows with their prices. Each cell is sent when it is left; its row is drawn again with the answer. */
export function SkuRows({ offer, rows, ticked, toggle, editable }: Props) {
  // A new function in each render would differ as a prop and defeat the memo of all rows.
  const correct = useCallback((key: string, edit: RowEdit) => offer.correct(key, edit), [offer]);
  const keys = rows.map(({ row_key }) => row_key);
  // The set holds the row objects themselves, so has(row) only works with objects from this same
  // array, not with copies.
  const repeated = repeatedRows(rows);
  return (
    <div className="sku-scroll offer-scroll" ref={keepFieldInSight}>
      <table
        className="sku-table offer-table"
        data-one-spec={rows.every(({ source_specs }) => source_specs.length < 2) || undefined}
        data-large={
          rows.some(({ cost, price }) => Math.max(Number(cost), Number(price)) >= LARGE) || undefined
        }
        onKeyDown={goSideways}
      >
        <thead>
          <tr>
            <TickAll
              label="选择全部SKU"
              rows={rows.length}
              ticked={keys.filter(key => ticked.has(key)).length}
              editable={editable}
              tick={isTicked => toggle(keys, isTicked)}
            />
            <th className="sku-first">规格一</th>
            <th className="offer-second">规格二</th>
            <th className="offer-amount">成本</th>
            <th className="offer-amount">运费</th>
            <th className="offer-factor">系数</th>
            <th className="offer-amount">售价</th>
            <th className="offer-amount">库存</th>
            <th className="offer-cost-source">成本来源</th>
            <th className="offer-note">备注</th>
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => {
            // Undefined for the first row, in which case both comparisons below fail before
            // above.excluded is read. Excluded is compared too, so a row moved out isn't joined to
            // a kept one above it.
            const above = rows[index - 1];
            return (
              <SkuRow
                key={row.row_key}
                row={row}
                number={index + 1}
                isRepeated={repeated.has(row)}
                isSameValue={above?.value1 === row.value1 && above.excluded === row.excluded}
                isSameSku={above?.id === row.id && above.excluded === row.excluded}
                isTicked={ticked.has(row.row_key)}
                toggle={toggle}
                correct={correct}
                editable={editable}
              />
            );
          })}
        </tbody>
      </table>
    </div>
  );
}

interface RowProps extends Pick<Props, 'toggle' | 'editable'> {
  row: ListedRow;
  number: number;
  /** Another row has the same two texts. */
  isRepeated: boolean;
  /** The row above has the same first text. */
  isSameValue: boolean;
  /** The row above is another pack of the same SKU. */
  isSameSku: boolean;
  isTicked: boolean;
  correct(key: string, edit: RowEdit): Promise<void>;
}

const SkuRow = memo(function SkuRow({
  row,
  number,
  isTicked,
  editable,
  toggle,
  correct,
  ...shown
}: RowProps) {
  const { row_key } = row;
  // A row that is moved out isn't sold, so it gets no loss mark.
  const isSoldAtLoss = !row.excluded && isLoss(row);
  // Each is undefined for a text that fits, or a count such as the typed length over the limit.
  // The cell shows the count, while data-long only needs to know that there is one.
  const [long1, long2] = [longMark(row.value1), longMark(row.value2)];
  const field = { sku: row_key, number, disabled: !editable, insteadOfCells: '请用“批量修改”' };
  // The name picks both the value shown and the field that is edited, so the two can't drift
  // apart. Texts are sent as typed, without trimming.
  const text = (name: 'value1' | 'value2' | 'note') => ({
    ...field,
    value: row[name],
    wraps: true,
    send: (text: string) => correct(row_key, { [name]: text }),
  });
  // Like text, but for amounts in yuan: null is shown as an empty cell, and an emptied cell is
  // sent as null again.
  const amount = (name: 'cost' | 'shipping_fee' | 'price') => ({
    ...field,
    value: shownAmount(row[name]),
    inputMode: 'decimal' as const,
    send: (text: string) => correct(row_key, { [name]: plainNumber(text, 'yuan') }),
  });
  return (
    <tr
      data-ticked={isTicked || undefined}
      data-excluded={row.excluded || undefined}
      data-same-sku={shown.isSameSku || undefined}
    >
      <td className="sku-tick">
        <input
          type="checkbox"
          aria-label={`选择第${number}个SKU`}
          tabIndex={-1}
          checked={isTicked}
          disabled={!editable}
          onChange={() => toggle([row_key], !isTicked)}
        />
      </td>
      <td className="sku-first" data-same={shown.isSameValue || undefined} data-long={long1 && true}>
        <TextCell {...text('value1')} column="规格一" mark={row.value1 ? long1 : '未填'} />
      </td>
      <td className="offer-second" data-long={long2 && true}>
        <TextCell
          {...text('value2')}
          column="规格二"
          mark={long2 ?? (shown.isRepeated ? '重复' : undefined)}
        />
      </td>
      <td className="offer-amount">
        <TextCell {...amount('cost')} column="成本" mark={row.cost === null ? '未读到成本' : undefined} />
      </td>
      <td className="offer-amount">
        <TextCell
          {...amount('shipping_fee')}
          column="运费"
          mark={row.shipping_fee === null ? '未填' : undefined}
        />
      </td>
      <td className="offer-factor">
        <TextCell
          {...field}
          column="系数"
          inputMode="decimal"
          value={String(Number(row.multiplier))}
          send={text => correct(row_key, { multiplier: plainNumber(text) })}
        />
      </td>
      <td className="offer-amount">
        <TextCell
          {...amount('price')}
          column="售价"
          mark={hasNoPrice(row) ? '超出范围' : isSoldAtLoss ? LOSS_MARK : undefined}
          // A plan can be made nevertheless.
          data-advice={isSoldAtLoss || undefined}
          title={isSoldAtLoss ? '售价低于成本加运费' : row.manual_price ? '手填的售价' : undefined}
        />
      </td>
      <td className="offer-amount">
        <TextCell
          {...field}
          column="库存"
          inputMode="numeric"
          value={String(row.stock)}
          send={text => correct(row_key, { stock: wholeNumber(text) })}
        />
      </td>
      <td className="offer-cost-source" title={row.cost_source}>
        {row.cost_source || '—'}
      </td>
      <td className="offer-note">
        <TextCell {...text('note')} column="备注" />
      </td>
    </tr>
  );
});

/** A notice that comes above or below the table takes its height, and would cover the field in which the seller types. */
function keepFieldInSight(frame: HTMLElement | null): (() => void) | undefined {
  // React takes the returned function as the cleanup of the ref. Because keepFieldInSight is
  // defined at module level, it stays the same between renders and the observer isn't torn down
  // and set up each time.
  if (!frame) return;
  // Runs when the size of the frame changes. With "nearest" the table scrolls only if the focused
  // field is out of view, and nothing happens if no field inside has the focus.
  const observer = new ResizeObserver(() =>
    frame.querySelector(':focus')?.scrollIntoView({ block: 'nearest' }),
  );
  observer.observe(frame);
  return () => observer.disconnect();
}

/** The rows that no buyer could tell apart. */
function repeatedRows(rows: ListedRow[]): ReadonlySet<ListedRow> {
  // Excluded rows are dropped first: moving one of two equal rows out clears the mark from the
  // other.
  const sold = rows.filter(({ excluded }) => !excluded);
  // The null character keeps the border between the two texts. Joined without it, 红 with 大号 and 红大
  // with 号 would both read 红大号 and count as repeats.
  const alike = Map.groupBy(sold, ({ value1, value2 }) => `${value1}\0${value2}`);
  return new Set([...alike.values()].filter(({ length }) => length > 1).flat());
}

/** All that a price follows from is known, but no store could ask the outcome. */
function hasNoPrice({ cost, shipping_fee, price }: ListedRow): boolean {
  // If cost or freight is missing, those cells carry their own marks, and the empty price is only
  // a result of that.
  return cost !== null && shipping_fee !== null && price === null;
}

function shownAmount(amount: Amount | null): string {
  // Number(null) is 0, so without this test an unknown amount would look like a known zero.
  return amount === null ? '' : amountText(Number(amount));
}

/** What isn't a number is refused with the reason by whoever calculates with it. */
function plainNumber(text: string, unit?: 'yuan'): string | null {
  // Three outcomes: blank text gives null, a readable number gives the form typedNumber returns,
  // and anything else goes on trimmed but otherwise as typed.
  return text.trim() ? (typedNumber(text, unit) ?? text.trim()) : null;
}

function wholeNumber(text: string): number | string | null {
  // The digits are text, and "0" is truthy as text, so a stock of zero is sent as the number 0.
  // Only blank input ends as null; unreadable input is passed on as trimmed text.
  const digits = typedNumber(text, 'pieces');
  return digits ? Number(digits) : text.trim() || null;
}

function longMark(text: string): string | undefined {
  // Spreading counts code points, so an emoji that takes two units in text.length counts as one
  // here. A text of exactly the longest length gets no mark.
  const length = [...text].length;
  return length > LONGEST_SPEC_VALUE ? `${length}/${LONGEST_SPEC_VALUE} 字` : undefined;
}
