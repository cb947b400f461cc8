import { useState } from 'react';
import type { PhotoRole } from '../../../../contract/attachments.ts';
import { skuLabel } from '../../../../contract/drafts.ts';
import type { PlanMaterial } from '../../../../contract/image-plans.ts';
import { hasMainPhoto, photoOfSku } from '../../../../contract/product-photos.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { LargePhotos } from '../../../kit/large-photos.tsx';
import { Card } from '../../../kit/page/index.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { PhotoTile } from '../../photos/photo-tile.tsx';
import {
  addPhotos,
  PHOTOS_PLACE,
  photoStep,
  setRole,
  skusWithMainPhoto,
} from '../../photos/product-photos.ts';
import { LOST, ROLES } from '../../photos/roles.ts';
import { useFold } from './fold.tsx';

/** Certificates are added to the listing. */
const CHOICES = (Object.keys(ROLES) as PhotoRole[]).filter(role => role !== 'qualification');

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
  photos: PlanMaterial[] | undefined;
}

/** The photos from which the product's images are made, and what each of them shows. */
export function PhotosCard({ product, state: { editable, outcomes }, job, photos: read }: Props) {
  const photos = read ?? [];
  const [enlarged, setEnlarged] = useState<string | null>(null);
  const photoOf = photoOfSku(job);
  const skus = job.form.skus ?? [];
  const lost = photos.filter(({ data_url, role }) => !data_url && role !== 'unused');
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
      {fold.isOpen && (
        <ul className="photo-grid">
          {photos.map((photo, index) => {
            const shown = skus.filter(({ id }) => photoOf(id)?.id === photo.id);
            const isKnown = Object.hasOwn(ROLES, photo.role ?? '');
            return (
              <PhotoTile
                key={photo.id}
                position={index + 1}
                name={photo.name}
                preview={photo.data_url}
                role={isKnown ? (photo.role as PhotoRole) : undefined}
                withoutRole="未选择"
                roles={CHOICES}
                setRole={role => void setRole(product, photo.asset_id, role)}
                remark={!photo.data_url ? LOST : isKnown ? '' : '请选用途'}
                skus={shown.length > 1 ? `${shown.length} 个SKU` : shown.map(skuLabel).join()}
                disabled={!editable}
                enlarge={() => setEnlarged(photo.id)}
              />
            );
          })}
        </ul>
      )}
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE]} />
      <LargePhotos
        photos={photos.map(({ id: key, path }) => ({ key, path }))}
        shown={enlarged}
        show={setEnlarged}
      />
    </Card>
  );
}
