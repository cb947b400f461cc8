import { Image } from 'antd';
import { useEffect } from 'react';
import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { localImageUrl } from '../../kit/local-image.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import './photos.css';

/** How long after a failed read the pictures are read again. */
const RETRY_MS = 5000;

/** The product's photos as they are now, with small pictures. Undefined until these have been read. */
export function useProductPhotos(product: OpenProduct, job: PlannedJob): PlanMaterial[] | undefined {
  const { id, revision, preparation } = job;
  const photos = preparation.attachments?.filter(({ dimensions }) => dimensions) ?? [];
  // A photo that was lost has a new time when the seller has added it again.
  const question = JSON.stringify([id, photos.map(({ sha256, at }) => [sha256, at])]);
  const ask = async () => {
    const shown = { id, revision, preparation_revision: preparation.revision };
    const request = { ...shown, operation: 'get' } as const;
    const answer = await invokeInBackground('sop.preparation_image_workbench', request, READ_LIMIT);
    // The planned images may have followed the product only now.
    if (answer.preparation?.revision !== preparation.revision) void product.read();
    return answer.materials;
  };
  const { content, failure, reading, read } = useAnswer(photos.length > 0 ? question : null, ask, id);
  useEffect(() => {
    if (!failure || reading) return;
    const timer = setTimeout(read, RETRY_MS);
    return () => clearTimeout(timer);
  }, [failure, reading, read]);
  if (photos.length === 0) return [];
  return content?.map(picture => {
    const { role, sku_ids = [] } = photos.find(({ id }) => id === picture.id) ?? picture;
    return { ...picture, role, sku_ids };
  });
}

interface Props {
  photo: PlanMaterial | null | undefined;
  /** In pixels. */
  size: number;
  /** Shown in place of a photo that the product doesn't have. */
  missing?: string;
}

/** A photo that is shown large after a click. Its place is there before it is. */
export function ProductPhoto({ photo, size, missing }: Props) {
  return (
    <span className="product-photo" style={{ width: size, height: size }}>
      {photo?.data_url ? (
        <Image src={photo.data_url} alt={photo.name} preview={{ src: localImageUrl(photo.path) }} />
      ) : (
        missing
      )}
    </span>
  );
}
