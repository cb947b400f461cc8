/*
 * Shows the photos of a product as a grid of tiles and passes what the seller does there on to the
 * actions that change photos. The tiles keep no copy of a role or a SKU: both are worked out from
 * `job` and `photos` in each render, so a change shows once the parent hands in new ones. The one
 * state here is which photo is shown large.
 */
import { UploadOutlined } from '@ant-design/icons';
import { type ReactNode, useState } from 'react';
import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import { isSmallPhoto } from '../../../contract/products/photo-fault.ts';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import { photoOfSku } from '../../../contract/products/photos.ts';
import { LargePhotos } from '../../kit/large-photos.tsx';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import { replacePhoto, setRole } from './change-photos.ts';
import { PhotoTile } from './photo-tile.tsx';
import { LOST, ROLES, TOO_SMALL } from './roles.ts';
import { distinctNames } from './sku-names.ts';

/** Certificates are added to the listing. */
const CHOICES = (Object.keys(ROLES) as PhotoRole[]).filter(role => role !== 'qualification');

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  photos: PlanMaterial[];
  editable: boolean;
  /** More tiles, after the photos. */
  children?: ReactNode;
}

/** The photos of a product, with what each of them shows. The seller changes it there. */
export function PhotoTiles({ product, job, photos, editable, children }: Props) {
  // The id of a photo, which is also its key in `LargePhotos`. Null when none is large.
  const [enlarged, setEnlarged] = useState<string | null>(null);
  const photoOf = photoOfSku(job);
  const names = distinctNames(job.form.skus ?? []);
  return (
    <>
      <ul className="photo-grid">
        {photos.map((photo, index) => {
          // Asks for the photo of each SKU rather than reading the photo's own list of SKUs.
          const shown = job.form.skus?.filter(({ id }) => photoOf(id)?.id === photo.id) ?? [];
          // A certificate is still known here and keeps its label, although `CHOICES` doesn't
          // offer that role.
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
              actions={{
                items: [{ key: 'replace', label: '重新上传…', icon: <UploadOutlined /> }],
                // The key needs no check, as there is one item. `PhotoTile` sends keys found in
                // `ROLES` to `setRole`, so an item's key must not be the name of a role.
                take: () => void replacePhoto(product, photo.asset_id),
              }}
              remark={remarkOn(photo)}
              skus={shown.length > 1 ? `${shown.length} 个SKU` : shown.map(({ id }) => names.get(id)).join()}
              disabled={!editable}
              enlarge={() => setEnlarged(photo.id)}
            />
          );
        })}
        {children}
      </ul>
      <LargePhotos
        photos={photos.map(({ id: key, path }) => ({ key, path }))}
        shown={enlarged}
        show={setEnlarged}
      />
    </>
  );
}

/**
 * The tile shows a remark in place of the SKUs, so the first reason that applies wins: a lost
 * photo with no known role says that it is lost. An empty string lets the SKUs appear.
 */
function remarkOn({ data_url, role = '', dimensions }: PlanMaterial): string {
  if (!data_url) return LOST;
  if (!Object.hasOwn(ROLES, role)) return '请选用途';
  // The size doesn't matter for a photo that isn't used.
  return role !== 'unused' && isSmallPhoto(dimensions) ? TOO_SMALL : '';
}
