/*
 * Draws the product's photos as a list, each with a thumbnail and a menu for what it is used for,
 * and a viewer that enlarges them. Roles, recognition errors and confirmations come in as props,
 * and a choice goes straight out through `setRole`. The only state kept here is the key of the
 * enlarged photo, which ties the list to the viewer.
 */
import { Select } from 'antd';
import { useState } from 'react';
import type { PhotoRole } from '../../../../../contract/products/photo-roles.ts';
import { photoId } from '../../../../../contract/products/photos.ts';
import { LargePhotos } from '../../../../kit/large-photos.tsx';
import type { PlannedJob } from '../../../open-product/index.ts';
import { openProduct } from '../../../open-product/open-products.ts';
import { PhotoThumb } from '../../../photos/photo-thumb.tsx';
import { ROLES } from '../../../photos/roles.ts';
import { useProductPhotos } from '../../../photos/small-pictures.tsx';
import type { UsedPhoto } from './intake-values.ts';

/**
 * The roles offered for every photo. A `role_candidate` outside this list is added for its own
 * photo alone, so that menu has seven entries instead of six.
 */
const CHOICES: PhotoRole[] = [
  'product_primary',
  'product_front',
  'product_back',
  'product_side',
  'product_detail',
  'unused',
];

interface Props {
  job: PlannedJob;
  photos: UsedPhoto[];
  /** Small versions, by the `ref_key` of the photo. */
  previews: Record<string, string>;
  disabled: boolean;
  setRole(ref_key: string, role: PhotoRole): void;
}

/** The product's photos, and what each is used for. */
export function RecognizedPhotos({ job, photos, previews, disabled, setRole }: Props) {
  const [enlarged, setEnlarged] = useState<string | null>(null);
  // As long as the hook gives nothing, the list is drawn all the same and only the viewer has no
  // photos.
  const files = useProductPhotos(openProduct(job.id), job) ?? [];
  // A photo without `data_url` is left out, so places here can differ from those in the list: with
  // three photos and one not loaded, this holds two. That is why the enlarged photo is remembered
  // by key and not by index.
  const large = photos.flatMap(({ ref_key: key }) => {
    const file = files.find(({ id, asset_id }) => key === asset_id || key === id);
    return file?.data_url ? { key, path: file.path } : [];
  });
  return (
    <>
      <ul className="facts-photos">
        {photos.map(({ ref_key, role, role_candidate, error, confirmed }, index) => {
          const file = job.preparation.attachments?.find(
            photo => photoId(photo) === ref_key || photo.id === ref_key,
          );
          const name = file?.name ?? ref_key;
          // One that shows only a style stays what it is until the seller says otherwise.
          const choices = CHOICES.includes(role_candidate) ? CHOICES : [...CHOICES, role_candidate];
          // A failed recognition warns only until the photo is confirmed.
          const isUnclear = error !== null && !confirmed;
          return (
            <li key={ref_key}>
              <PhotoThumb
                position={index + 1}
                name={name}
                preview={previews[ref_key]}
                enlarge={() => setEnlarged(ref_key)}
              />
              <span title={name}>{name}</span>
              <Select
                size="small"
                aria-label={`第${index + 1}张照片的用途`}
                status={isUnclear ? 'warning' : undefined}
                title={isUnclear ? '没有识别成功，请选用途' : undefined}
                disabled={disabled}
                value={role}
                options={choices.map(value => ({ value, label: ROLES[value].short }))}
                onChange={role => setRole(ref_key, role)}
              />
            </li>
          );
        })}
      </ul>
      <LargePhotos photos={large} shown={enlarged} show={setEnlarged} />
    </>
  );
}
