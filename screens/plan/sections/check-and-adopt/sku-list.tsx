/*
 * Draws the table of SKUs inside the checking card, with a row for each SKU in the job's form. The
 * form gives the order, the prices and the stocks, while texts and photos are looked up by the
 * SKU's id. Faults are marked in the cell they concern, and nothing can be edited here.
 */
import { isPrice, LOSS } from '../../../../contract/money.ts';
import { isSoldAtLoss, SKU_FAULTS } from '../../../../contract/readiness/skus.ts';
import { skuLabel } from '../../../../contract/skus/shown-name.ts';
import { BuilderAssetThumb } from '../../../builder/asset-thumb.tsx';
import { SKU_PICTURE_SIZE, SkuPicture } from '../../photos/sku-photo.tsx';
import { picturesOfSkus } from '../../photos/skus-without-photo.ts';
import { useProductPhotos } from '../../photos/small-pictures.tsx';
import type { Editor } from '../../plan-editor/editor.ts';
import { currentCopyValue } from '../texts/current-text.ts';

/** What buyers can choose, with the image, the price and the stock of each. */
export function ListedSkus({ editor: { product, job } }: { editor: Editor }) {
  // The photos may not be there yet. An empty list stands in for them, so that the table can be
  // drawn at once.
  const photos = picturesOfSkus(job, useProductPhotos(product, job) ?? []);
  // A form without SKUs gives a table with only its heading, which then counts 0.
  const { skus = [] } = job.form;
  // The current copy takes precedence over the form. A SKU that has no row in the copy is labelled
  // from its own values in the form.
  const texts = new Map(currentCopyValue('sku_copy', job).map(row => [row.id, row]));
  return (
    <div className="checked-skus">
      <table className="plain-table">
        <colgroup>
          <col width="54" />
          <col />
          <col width="120" />
          <col width="108" />
        </colgroup>
        <thead>
          <tr>
            <th colSpan={2}>{skus.length} 个SKU</th>
            <th>价格（元）</th>
            <th>库存</th>
          </tr>
        </thead>
        <tbody>
          {skus.map(sku => {
            // An image chosen in the form comes first, but only if its asset still exists, isn't
            // sorted out as unused, and the job has a builder id to load it with. Otherwise the
            // cell falls back to the photo found for the SKU.
            const asset = job.assets.find(({ id, category }) => id === sku.image && category !== 'unused');
            return (
              <tr key={sku.id}>
                <td>
                  {asset && job.builder_id ? (
                    <BuilderAssetThumb id={job.builder_id} asset={asset} size={SKU_PICTURE_SIZE} />
                  ) : (
                    <SkuPicture photo={photos.get(sku.id)} />
                  )}
                </td>
                <td>{skuLabel(texts.get(sku.id) ?? sku)}</td>
                <td>
                  {isSoldAtLoss(sku) && (
                    <span data-missing title="价格低于成本加运费">
                      {LOSS}{' '}
                    </span>
                  )}
                  {isPrice(sku.price) ? Number(sku.price).toFixed(2) : <span data-missing>缺售价</span>}
                </td>
                <td>
                  {sku.stock === 0 && (
                    <span data-missing title={SKU_FAULTS.noStock}>
                      没有货{' '}
                    </span>
                  )}
                  {sku.stock}
                </td>
              </tr>
            );
          })}
        </tbody>
      </table>
    </div>
  );
}
