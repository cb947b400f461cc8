/*
 * Lists the images of a draft as cards, each with a thumbnail, a name and its controls, and sends
 * a new order when one is moved. Dragging in `SortableImages` and the buttons in `ImageControls`
 * both end in the one `move` callback.
 */
import { Tag } from 'antd';
import { Fragment, useCallback } from 'react';
import type { DraftAsset } from '../../../contract/listings/drafts.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { EmptyState } from '../../kit/page/index.ts';
import { BuilderAssetThumb } from '../asset-thumb.tsx';
import { imageName } from '../image-name.ts';
import { ImageControls } from './image-controls.tsx';
import { orderAfterMove } from './image-order.ts';
import type { ChangeImages } from './previews.tsx';
import { SortableImages } from './sortable-images.tsx';

interface Props {
  /** The id of the draft. */
  draft: string;
  /** Of one kind. */
  images: DraftAsset[];
  editable: boolean;
  busy: boolean;
  change: ChangeImages;
}

export function ImageList({ draft, images, editable, busy, change }: Props) {
  // Works on the draft that the task receives, not on `images`, so the order and the revision sent
  // with it belong together. It depends on `change` alone, which keeps the memoized controls from
  // redrawing needlessly.
  const move = useCallback(
    (moved: string, onto: string) =>
      void change(async ({ id, revision, assets }) => {
        // With main images a, b, c, moving a onto c gives b, c, a. If either image isn't a main
        // one, there is no order and nothing is sent.
        const order = orderAfterMove(assets, moved, onto);
        return order ? invokeInBackground('builder.reorder_images', { id, revision, order }) : null;
      }),
    [change],
  );
  // Has to stay below the hook, which must run on every render.
  if (images.length === 0) return <EmptyState title="这一类还没有图片" />;

  // Only the main images have an order.
  const ordered = images[0]?.category === 'main';
  return (
    <SortableImages images={images} sortable={ordered && editable} busy={busy} move={move}>
      {images.map((asset, index) => (
        <Fragment key={asset.id}>
          {ordered && index === 0 && <Tag color="blue">首图</Tag>}
          <BuilderAssetThumb id={draft} asset={asset} />
          <span className="image-name" title={imageName(asset)}>
            {imageName(asset)}
          </span>
          {/* Locked as a whole, because drawing all controls again would take longer than most actions. */}
          <div className="image-controls" inert={!editable}>
            <ImageControls
              id={asset.id}
              name={imageName(asset)}
              category={asset.category}
              before={images[index - 1]?.id}
              after={images[index + 1]?.id}
              move={move}
              change={change}
            />
          </div>
        </Fragment>
      ))}
    </SortableImages>
  );
}
