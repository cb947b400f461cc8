import { Image } from 'antd';
import { localImageUrl } from '../../../kit/local-image.ts';
import type { IntakePhoto } from './photo.ts';

interface Props {
  photos: readonly IntakePhoto[];
  /** The key of the photo that is shown large. */
  shown: string | null;
  show(key: string | null): void;
}

/** One photo in full, with the others beside it. Only the one that is shown is loaded. */
export function LargePhotos({ photos, shown, show }: Props) {
  const there = photos.filter(({ handed }) => handed);
  const current = there.findIndex(({ ref_key }) => ref_key === shown);
  return (
    <Image.PreviewGroup
      items={there.map(({ handed }) => localImageUrl(handed?.path ?? ''))}
      preview={{
        open: current >= 0,
        current: Math.max(current, 0),
        onChange: index => show(there[index]?.ref_key ?? null),
        onOpenChange: open => open || show(null),
        // The photo can't be changed here.
        actionsRender: () => null,
      }}
    />
  );
}
