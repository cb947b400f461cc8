/*
 * Shows the photos of a planned product within the image prompt page, with a button that adds more
 * and the outcome line for photo work. The tiles and the button work on the same open product as
 * its plan, so both are locked by the same `editable` flag.
 */
import { PlusOutlined } from '@ant-design/icons';
import { RunButton } from '../kit/actions/index.ts';
import { LoadingState } from '../kit/page/index.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../plan/open-product/index.ts';
import { OutcomeLine } from '../plan/outcome-line.tsx';
import { addPhotos, PHOTOS_PLACE } from '../plan/photos/change-photos.ts';
import { PhotoTiles } from '../plan/photos/photo-tiles.tsx';
import { useProductPhotos } from '../plan/photos/small-pictures.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** The photos of a planned product. What changes here changes in its plan. */
export function ProductMaterials({ product, state: { editable, outcomes }, job }: Props) {
  // A falsy value means that the pictures aren't there yet. The loading text then replaces the
  // tiles alone; the add button stays in place.
  const photos = useProductPhotos(product, job);
  return (
    <>
      {photos ? (
        <PhotoTiles product={product} job={job} photos={photos} editable={editable} />
      ) : (
        <LoadingState text="正在读取照片…" />
      )}
      <div className="controls">
        <RunButton icon={<PlusOutlined />} disabled={!editable} run={() => addPhotos(product)}>
          添加照片
        </RunButton>
        <span className="hint">照片会加入商品方案。用途为“不用这张”的不会交出去。</span>
      </div>
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE]} />
    </>
  );
}
