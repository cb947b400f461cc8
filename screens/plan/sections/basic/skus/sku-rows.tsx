/*
 * Lays out the SKU lines as a table in which specification, quantities and price are edited in
 * place. SkuRows decides what concerns the whole table, such as whether the column for pieces in
 * the photo exists, and passes it to each row so that heading and cells agree. A row sends what is
 * typed to enterValue or enterPrice and keeps no state of its own: the new value arrives with the
 * next lines. Rows are memoised by a text of what they show, so anything new that a row draws must
 * also appear in that text.
 */
import { memo } from 'react';
import type { PlanMaterial } from '../../../../../contract/images/plan-draft.ts';
import type { DraftSku } from '../../../../../contract/listings/drafts.ts';
import { isPrice, LOSS, typedPrice } from '../../../../../contract/money.ts';
import type { IntakeValue } from '../../../../../contract/products/photo-recognition.ts';
import { isSoldAtLoss } from '../../../../../contract/readiness/skus.ts';
import { sellerText } from '../../../../../contract/seller-texts/index.ts';
import { skuLabel } from '../../../../../contract/skus/shown-name.ts';
import { TextCell } from '../../../../kit/sku-table/index.ts';
import { typedQuantity } from '../../../../kit/typed-counts.ts';
import type { OpenProduct } from '../../../open-product/index.ts';
import { SkuPhoto } from '../../../photos/sku-photo.tsx';
import { enterPrice, enterValue } from './edit-and-confirm-skus.ts';
import type { SkuLine } from './recognized-skus.ts';

interface TableProps {
  product: OpenProduct;
  lines: SkuLine[];
  /** By the SKU's id. A SKU that lacks a photo isn't there. */
  photos: ReadonlyMap<string, PlanMaterial | null>;
  choosePhoto(skus: string[]): void;
  editable: boolean;
  /** The seller's own prices count. */
  ownPrices: boolean;
}

/** A plain HTML table, as for the SKUs of a listing: a product can have a hundred. */
export function SkuRows({ lines, photos, ...props }: TableProps) {
  // One recognised line adds the column for the whole table. Rows without a candidate leave the
  // cell empty but still draw it, otherwise their price would slip under the wrong heading.
  const isRecognised = lines.some(({ candidate }) => candidate);
  // When a SKU has no specification of its own, skuLines falls back to value1, so the two are
  // equal and the hint stays away. With “White” as value1 and “Ivory” as the specification, it
  // appears.
  const hasOtherTexts = lines.some(
    ({ sku, values }) => sku?.value1 && sku.value1 !== values.source_specification,
  );
  return (
    <div className="sku-scroll basic-skus">
      <table className="sku-table">
        <thead>
          <tr>
            <th className="sku-first">照片</th>
            <th className="sku-source">
              规格
              {hasOtherTexts && <span className="hint"> 货源的叫法。买家看到的在“商品文案”里改</span>}
            </th>
            <th className="sku-quantity">一份几个</th>
            {isRecognised && <th className="sku-quantity">照片里几个</th>}
            <th className="sku-price">价格（元）</th>
          </tr>
        </thead>
        <tbody>
          {lines.map((line, index) => (
            <SkuRow
              key={line.key}
              line={line}
              number={index + 1}
              photo={photos.get(line.sku?.id ?? '')}
              isRecognised={isRecognised}
              {...props}
            />
          ))}
        </tbody>
      </table>
    </div>
  );
}

interface RowProps extends Pick<TableProps, 'product' | 'choosePhoto' | 'editable' | 'ownPrices'> {
  line: SkuLine;
  number: number;
  /**
   * Undefined and null are different: a SKU that lacks a photo isn't in the map and gives
   * undefined, while null comes from an entry without a picture. The comparison of rows keeps them
   * apart.
   */
  photo: PlanMaterial | null | undefined;
  isRecognised: boolean;
}

/**
 * React skips a row when both texts are equal. With a hundred SKUs, a save that changes one of
 * them then redraws that row and leaves the others.
 */
const SkuRow = memo(
  function SkuRow({
    product,
    line,
    number,
    photo,
    choosePhoto,
    isRecognised,
    editable,
    ownPrices,
  }: RowProps) {
    const { key, sku, candidate, values, inferred } = line;
    // Goes by the line's key rather than by the SKU's id, because a line that was only recognised
    // has no SKU. The price goes by the SKU's id, as its cell exists only with a SKU.
    const enter = (field: IntakeValue, value: string | number | null) =>
      enterValue(product, key, field, value);
    // The flags are undefined rather than false, since React writes false into a data attribute as
    // text, and a selector for the bare attribute would then match it.
    const cell = (field: IntakeValue) => ({
      sku: key,
      number,
      value: values[field],
      disabled: !editable,
      'data-guessed': inferred.includes(field) || undefined,
      // Images are planned with these. How many pieces a photo shows may stay unknown.
      'data-marked': (!values[field] && field.startsWith('source_')) || undefined,
    });
    // Blank input means that the value is taken away and is sent as null. Only other text reaches
    // typedQuantity.
    const quantity = (text: string) => (text.trim() ? typedQuantity(text) : null);
    // Matters only while prices are calculated. It then explains an empty price in place of “未填写”,
    // and it is the tooltip of the closed cell, where a general text stands in when there is no
    // fault.
    const fault = sku && !ownPrices ? priceFault(sku) : '';
    // A loss changes the mark of a price that is filled in. It also sets data-advice, by which the
    // search for the next missing price passes over this cell.
    const isLoss = sku !== undefined && isSoldAtLoss(sku);
    // A line without a SKU shows a hint instead of the photo and has no price cell content, but
    // its specification and quantities can already be edited.
    return (
      <tr>
        <td className="sku-first">
          {sku ? (
            <SkuPhoto
              sku={skuLabel(sku)}
              photo={photo}
              disabled={!editable}
              choose={() => choosePhoto([sku.id])}
            />
          ) : (
            <span className="hint">确认后加入</span>
          )}
        </td>
        <td className="sku-source">
          <TextCell
            {...cell('source_specification')}
            column="SKU规格"
            send={text => enter('source_specification', text.trim())}
          />
        </td>
        <td className="sku-quantity">
          <div>
            <TextCell
              {...cell('source_quantity')}
              column="SKU一份数量"
              placeholder="数量"
              inputMode="numeric"
              send={text => enter('source_quantity', quantity(text))}
            />
            <TextCell
              {...cell('source_unit')}
              column="SKU一份单位"
              placeholder="单位"
              maxLength={16}
              send={text => enter('source_unit', text.trim())}
            />
          </div>
        </td>
        {isRecognised && (
          <td className="sku-quantity">
            {candidate && (
              <div>
                <TextCell
                  {...cell('depicted_quantity')}
                  column="SKU照片数量"
                  placeholder="数量"
                  inputMode="numeric"
                  send={text => enter('depicted_quantity', quantity(text))}
                />
                <TextCell
                  {...cell('depicted_unit')}
                  column="SKU照片单位"
                  placeholder="单位"
                  maxLength={16}
                  send={text => enter('depicted_unit', text.trim())}
                />
              </div>
            )}
          </td>
        )}
        <td className="sku-price">
          {sku && (
            <TextCell
              sku={key}
              number={number}
              column="SKU价格"
              inputMode="decimal"
              value={isPrice(sku.price) ? sku.price.toFixed(2) : String(sku.price ?? '')}
              mark={sku.price ? (isLoss ? LOSS : undefined) : fault || '未填写'}
              // Nothing is missing.
              data-advice={isLoss || undefined}
              disabled={!editable || !ownPrices}
              title={ownPrices ? undefined : fault || '价格由计价方式算出'}
              send={text => enterPrice(product, sku.id, text.trim() ? typedPrice(text) : null)}
            />
          )}
        </td>
      </tr>
    );
  },
  (before, after) => content(before) === content(after),
);

/** Why the source table gives a SKU no price. */
function priceFault({ pricing_errors }: DraftSku): string {
  // Anything but an array counts as no fault, and an empty array gives an empty text too, so the
  // caller's fallback applies in both cases. Two errors become one line, joined by “；”.
  return Array.isArray(pricing_errors)
    ? pricing_errors.map(error => sellerText(String(error))).join('；')
    : '';
}

/** What a row shows, as a text. After every save the objects are new, but mostly say the same. */
function content({ product, photo, line: { photo: _, ...line }, ...shown }: RowProps): string {
  // The picture's data counts only as present or absent, which keeps long image data out of the
  // text: a row is redrawn when the data arrives, as false turns into true. JSON turns a missing
  // id into null, so undefined gives [true,null,false,…] and a null photo [false,null,false,…].
  // The product, the line's own photo and functions such as choosePhoto are not compared; a change
  // in those alone redraws nothing.
  return JSON.stringify([photo === undefined, photo?.id, Boolean(photo?.data_url), line, shown]);
}
