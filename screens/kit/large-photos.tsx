import { Image } from 'antd';
import { localImageUrl } from './local-image.ts';

/** With its path in the project, or with an address from which the page can show it. */
type Photo = { key: string } & ({ path: string } | { address: string });

interface Props {
  photos: readonly Photo[];
  /** The key of the photo that is shown large. */
  shown: string | null;
  show(key: string | null): void;
}

/** One photo in full, with the others beside it. Only the one that is shown is loaded. */
export function LargePhotos({ photos, shown, show }: Props) {
  const current = photos.findIndex(({ key }) => key === shown);
  return (
    <Image.PreviewGroup
      items={photos.map(photo => ('path' in photo ? localImageUrl(photo.path) : photo.address))}
      preview={{
        open: current >= 0,
        current: Math.max(current, 0),
        onChange: index => show(photos[index]?.key ?? null),
        onOpenChange: open => open || show(null),
        // The photo can't be changed here.
        actionsRender: () => null,
        countRender: (number, total) => total > 1 && `${number} / ${total}`,
      }}
    />
  );
}
