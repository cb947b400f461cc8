import type { Draft, DraftAsset } from '../../../contract/drafts.ts';
import { invokeCommand } from '../../kit/command.ts';
import { ImageControls } from './image-controls.tsx';
import { orderAfterMove } from './image-order.ts';
import type { ImageActions } from './previews.tsx';
import { SortableImages } from './sortable-images.tsx';

interface Props extends ImageActions {
  item: Draft;
  /** Of one kind. */
  images: DraftAsset[];
  editable: boolean;
  busy: boolean;
}

export function ImageList({ item, images, editable, busy, change, pick }: Props) {
  if (images.length === 0) return <p className="image-list-empty">这一类还没有图片</p>;

  const move = (moved: string, onto: string) => {
    if (!orderAfterMove(item.assets, moved, onto)) return;
    change(async ({ id, revision, assets }) => {
      const order = orderAfterMove(assets, moved, onto);
      return order ? invokeCommand('builder.reorder_images', { id, revision, order }) : null;
    });
  };
  // Only the main images have an order.
  const ordered = images[0]?.category === 'main';
  return (
    <SortableImages images={images} sortable={ordered && editable} busy={busy} move={move}>
      {images.map((asset, index) => (
        <ImageControls
          key={asset.id}
          draft={item.id}
          asset={asset}
          editable={editable}
          neighbours={ordered ? { before: images[index - 1], after: images[index + 1] } : undefined}
          move={onto => move(asset.id, onto.id)}
          change={change}
          pick={pick}
        />
      ))}
    </SortableImages>
  );
}
