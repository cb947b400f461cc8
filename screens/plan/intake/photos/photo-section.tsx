import { useSyncExternalStore } from 'react';
import type { IntakePhotos, PhotoSku } from './index.ts';

interface PhotoSectionProps {
  photos: IntakePhotos;
  skus: readonly PhotoSku[];
  /** The product is being created, or it exists already. */
  disabled: boolean;
}

/** The photos of a new product, with what each is used for. */
export function PhotoSection({ photos, disabled }: PhotoSectionProps) {
  const { photos: shown } = useSyncExternalStore(photos.subscribe, photos.state);
  return (
    <input
      type="file"
      multiple
      accept=".png,.jpg,.jpeg,.webp"
      disabled={disabled}
      title={`${shown.length} 张图片`}
      onChange={({ target }) => void photos.add([...(target.files ?? [])])}
    />
  );
}
