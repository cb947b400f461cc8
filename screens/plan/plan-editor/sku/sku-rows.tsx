/*
 * Lists the planned SKUs in a table, with a sales text that can be edited until the plan is
 * adopted. The table turns the attachments into photo names by SKU id and gives each row simple
 * values, so that rows which didn't change needn't render again. A typed text goes from the cell
 * through `change` to `keepRow`, along with the saved text, and so belongs to the product's
 * unsaved work and not to the table.
 */
import { memo, useCallback, useMemo } from 'react';
import type { Attachment } from '../../../../contract/products/attachments.ts';
import { TextCell } from '../../../kit/sku-table/index.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { keepRow } from '../unsaved.ts';
import type { PlannedSku } from './sku-plan.ts';

interface Props {
  product: OpenProduct;
  skus: PlannedSku[];
  attachments: Attachment[];
  isAdopted: boolean;
  editable: boolean;
}

/** A plain table in a frame of its own, so that a hundred SKUs stay in reach. */
export function SkuRows({ product, skus, attachments, isAdopted, editable }: Props) {
  const photos = useMemo(() => photosBySku(attachments), [attachments]);
  // Stays the same function as long as the product does. A new one on each render would reach
  // every row as a changed prop and undo the `memo` of `SkuRow`.
  const change = useCallback(
    (id: string, text: string, savedText: string) => keepRow(product, 'sale_contents', id, text, savedText),
    [product],
  );
  return (
    <div className="sku-scroll sku-plan-scroll">
      <table className="sku-table">
        <thead>
          <tr>
            <th className="sku-first">规格</th>
            <th className="sku-price">价格（元）</th>
            <th className="sku-stock">库存</th>
            <th className="sku-plan-text">销售内容</th>
            <th className="sku-plan-photos">商品照片</th>
            <th className="sku-plan-images">规划图片</th>
          </tr>
        </thead>
        <tbody>
          {skus.map((sku, index) => (
            <SkuRow
              key={sku.id}
              {...sku}
              values={sku.values.filter(Boolean).join(' / ')}
              number={index + 1}
              photos={photos.get(sku.id)?.join('、')}
              isAdopted={isAdopted}
              editable={editable}
              change={change}
            />
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * The list of values becomes one joined string here. `memo` compares props shallowly, so equal
 * strings count as unchanged, while a freshly filtered array would not.
 */
interface RowProps extends Omit<PlannedSku, 'values'> {
  values: string;
  number: number;
  /**
   * Undefined when no attachment names the SKU; the row then says that photos are missing.
   */
  photos?: string;
  isAdopted: boolean;
  editable: boolean;
  change(id: string, text: string, savedText: string): void;
}

const SkuRow = memo(function SkuRow(props: RowProps) {
  const { id, number, code, values, price, stock, text, savedText, images, photos } = props;
  const { isAdopted, editable, change } = props;
  return (
    <tr>
      <td className="sku-first" title={values}>
        <b>{values || '—'}</b>
        <small>{code || '编码待生成'}</small>
      </td>
      <td className="sku-price">{price?.toFixed(2) ?? '—'}</td>
      <td className="sku-stock">{stock ?? '店铺默认'}</td>
      <td className="sku-plan-text">
        {isAdopted ? (
          text || '—'
        ) : (
          <TextCell
            sku={id}
            number={number}
            column="销售内容"
            placeholder="方案里的说明"
            disabled={!editable}
            value={text}
            send={typed => change(id, typed, savedText)}
          />
        )}
      </td>
      <td className="sku-plan-photos" title={photos}>
        {photos ?? '缺照片'}
      </td>
      <td className="sku-plan-images">{images > 0 ? `${images} 张` : '未规划'}</td>
    </tr>
  );
});

/** The names of the photos that show each SKU. */
function photosBySku(attachments: Attachment[]): Map<string, string[]> {
  // An attachment can show several SKUs: one named "front" for a and b, and a nameless one with
  // the id 7 for a, give a → [front, 7] and b → [front]. Without `sku_ids` it adds nothing.
  const photos = new Map<string, string[]>();
  for (const { id, name, sku_ids = [] } of attachments)
    for (const sku of sku_ids) photos.set(sku, [...(photos.get(sku) ?? []), name || id]);
  return photos;
}
