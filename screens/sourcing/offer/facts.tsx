/*
 * Sums up a preview at the top of the dialog: the ranges of cost, freight and selling price, then
 * the counts, then what the source says of itself. Ranges and losses are worked out here from the
 * rows that are not excluded, while the SKU count and its limit are taken from the preview as they
 * are. It changes nothing in the offer; its one action opens the source page through a command.
 */
import { ExportOutlined } from '@ant-design/icons';
import { memo } from 'react';
import { amountText, isLoss, LOSS, rangeText } from '../../../contract/money.ts';
import type { ListedRow, SourcingPreview } from '../../../contract/sourcing/preview.ts';
import { invokeCommand } from '../../kit/command.ts';
import { localImageUrl } from '../../kit/local-image.ts';
import { RowButton } from '../../kit/page/index.ts';

/** What an offer costs and sells for, then its numbers, then where it comes from. */
export const Facts = memo(function Facts({ preview }: { preview: SourcingPreview }) {
  const { source, source_url, images, active_sku_count, sku_limit, missing, omitted } = preview;
  const active = preview.expanded_skus.filter(row => !row.excluded);
  // Pictures without a local copy have no src and are passed over. If none has one, the frame
  // stays empty.
  const first = images.find(({ src }) => src)?.src;
  const losses = active.filter(isLoss).length;
  const isOver = active_sku_count > sku_limit;
  // An unknown freight counts as 0 here. One row with a positive freight is enough to show the
  // range, which then takes in the rows with a freight of 0 too.
  const hasFreight = active.some(({ shipping_fee }) => Number(shipping_fee) > 0);
  return (
    <div className="offer-facts">
      <span className="offer-photo">{first && <img src={localImageUrl(first)} alt="" />}</span>
      <div>
        <p className="offer-prices">
          <b>
            成本 {range(active, 'cost')}
            {hasFreight && ` + 运费 ${range(active, 'shipping_fee')}`} → 售价 {range(active, 'price')}{' '}
            {losses > 0 && <span data-over>{active.length > 1 ? `${losses} 个SKU${LOSS}` : LOSS}</span>}
          </b>
          <RowButton
            title="在1688窗口打开"
            aria-label="打开货源"
            onClick={() => invokeCommand('sourcing1688.open', { url: source_url })}
          >
            {source_url.replace(/^https?:\/\//, '')}
            <ExportOutlined aria-hidden="true" />
          </RowButton>
        </p>
        <p>
          SKU <span data-over={isOver || undefined}>{active_sku_count} 个</span> / 最多 {sku_limit} 个 · 属性{' '}
          {source.attributes.length} · 未读取 {missing.length} · 未导入 {omitted.length} 项
        </p>
        <p className="offer-source">
          {source.supplier && <span title={source.supplier}>供货商：{source.supplier}</span>}
          {source.origin && <span>发货地：{source.origin}</span>}
          {source.tiers.length > 0 && (
            <span>
              阶梯起批：{source.tiers.map(({ min, price }) => `${min}件 ¥${amountText(price)}`).join('、')}
            </span>
          )}
          {source.dropship_price ? <span>一件代发：¥{amountText(source.dropship_price)}</span> : null}
          {source.shipping_label && (
            <span title={source.shipping_label}>运费说明：{source.shipping_label}</span>
          )}
        </p>
      </div>
    </div>
  );
});

/** From the lowest to the highest amount that is known. */
function range(rows: ListedRow[], name: 'cost' | 'shipping_fee' | 'price'): string {
  // Number(null) would be 0 and pull the lower end down, so unknown amounts are dropped first:
  // costs of 3, null and 5 give a range over 3 and 5. A dash stands in when rangeText returns an
  // empty text.
  return rangeText(rows.flatMap(row => (row[name] === null ? [] : Number(row[name])))) || '—';
}
