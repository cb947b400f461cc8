/*
 * Shows the photos of a product, tells how they cover its SKUs, and lets the seller add more. What
 * is lacking is worked out anew from the job and the read photos at each render; the only state
 * kept here is whether the card is unfolded. Anything lacking unfolds it, and so does adding
 * photos. While the photos are still being read, empty places stand for them.
 */
import type { PlanMaterial } from '../../../../contract/images/plan-draft.ts';
import { hasMainPhoto, photosOf } from '../../../../contract/products/photos.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { addPhotos, PHOTOS_PLACE } from '../../photos/change-photos.ts';
import { PhotoTiles } from '../../photos/photo-tiles.tsx';
import { LOST, ROLES } from '../../photos/roles.ts';
import { photoStep, skusWithMainPhoto } from '../../photos/skus-without-photo.ts';
import { useFold } from './fold.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
  photos: PlanMaterial[] | undefined;
}

/** The photos from which the product's images are made, and what each of them shows. */
export function PhotosCard({ product, state: { editable, outcomes }, job, photos: read }: Props) {
  // Undefined means not read yet, an empty list means that there are none. Only `read` tells the
  // two apart, so the hint and the fold test that one.
  const photos = read ?? [];
  const skus = job.form.skus ?? [];
  // Unused photos are left out, which is why the remark below can offer that role as a way out.
  const lost = photos.filter(({ data_url, role }) => !data_url && role !== 'unused');
  // A photo without a role becomes '' here and counts as unknown too. Object.hasOwn keeps
  // inherited names such as 'toString' from passing as roles.
  const isUnknown = photos.some(({ role }) => !Object.hasOwn(ROLES, role ?? ''));
  const isWhole = photoStep(job) === undefined;
  const sharing = skusWithMainPhoto(job).length;
  const fold = useFold(!isWhole || read?.length === 0 || lost.length > 0 || isUnknown);
  return (
    <Card
      title="商品照片"
      note={
        photos.length > 0 && (
          <span>
            {photos.length} 张照片
            {isWhole && skus.length > 0 && (sharing > 0 ? ` · ${sharing} 个SKU用主照片` : ' · 每个SKU都有')}
          </span>
        )
      }
      actions={
        <>
          <RunButton
            size="small"
            uiRole="add"
            disabled={!editable}
            run={() => addPhotos(product).then(fold.open)}
          >
            添加照片
          </RunButton>
          {fold.button}
        </>
      }
    >
      {read?.length === 0 && <p className="hint">商品图片按真实照片制作，至少需要一张主照片。</p>}
      {photos.length > 0 && !hasMainPhoto(job) && (
        <p className="photo-remark">没有主照片，请把一张商品照片设为主照片</p>
      )}
      {lost.length > 0 && (
        <p className="photo-remark">
          {lost.map(({ name }) => `“${name}”`).join('、')}
          {LOST}，请用“添加照片”重新添加；仍有这个提示时，请把它的用途改为“{ROLES.unused.long}”
        </p>
      )}
      {fold.isOpen &&
        (read ? (
          <PhotoTiles product={product} job={job} photos={photos} editable={editable} />
        ) : (
          <Places job={job} />
        ))}
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE]} />
    </Card>
  );
}

/** Until the photos are read. Otherwise what stands below them would move away from the seller. */
function Places({ job }: { job: PlannedJob }) {
  // One place for each photo of the job, so the grid has its size before the pictures arrive.
  return (
    <ul className="photo-grid">
      {photosOf(job).map(({ id }) => (
        <li key={id} className="photo-place" />
      ))}
    </ul>
  );
}
