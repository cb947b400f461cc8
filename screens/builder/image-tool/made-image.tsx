/*
 * Presents an image that was just added to the draft: its thumbnail, its kind, its position among
 * that kind and, for a main image, a button to put it first. Everything is looked up in `item` by
 * id on each render, so the position follows later changes to the draft. The only state is whether
 * the large photo is open.
 */
import { useState } from 'react';
import { DRAFT_IMAGES, type Draft } from '../../../contract/listings/drafts.ts';
import { builderImageCategories } from '../../../contract/readiness/index.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { LargePhotos } from '../../kit/large-photos.tsx';
import { BuilderAssetThumb } from '../asset-thumb.tsx';
import { orderAfterMove } from '../image-materials/image-order.ts';
import type { ChangeImages } from '../image-materials/previews.tsx';

interface Props {
  item: Draft;
  /** The id of the new image. */
  id: string;
  editable: boolean;
  change: ChangeImages;
  close(): void;
}

/** Shows the new image and where it stands. */
export function MadeImage({ item, id, editable, change, close }: Props) {
  // The key of the photo shown large, which is the image's id, or null while none is.
  const [large, showLarge] = useState<string | null>(null);
  const asset = item.assets.find(asset => asset.id === id);
  const kind = builderImageCategories.find(({ value }) => value === asset?.category);
  // Nothing is shown once the image has left the draft or was set to `unused`.
  if (!asset || !kind || kind.value === 'unused') return null;

  // Keeps the order of the draft's assets and the same objects, so `indexOf` and `first === asset`
  // can compare by identity. The third of four gives “第 3 张，共 4 张”.
  const images = item.assets.filter(({ category }) => category === kind.value);
  const [first] = images;
  // Moves the image onto the first one: with a, b, c and c as the new image, the order becomes c,
  // a, b.
  const makeFirst = () =>
    change(async ({ id: draft, revision, assets }) => {
      // `first` comes from the last render, but `assets` from the draft at hand. If either image
      // is no longer a main one there, the result is undefined and no command is sent.
      const order = first && orderAfterMove(assets, id, first.id);
      return order ? invokeInBackground('builder.reorder_images', { id: draft, revision, order }) : null;
    });
  return (
    <div className="image-tool-news">
      <button type="button" aria-label="放大新图片" onClick={() => showLarge(id)}>
        <BuilderAssetThumb id={item.id} asset={asset} />
      </button>
      <div>
        <div role="status">
          <strong>新图片已放进{kind.label}</strong>
          <p className="hint">
            第 {images.indexOf(asset) + 1} 张，共 {images.length} 张
          </p>
        </div>
        <div className="controls">
          {kind.value === 'main' && (
            <ActionButton
              size="small"
              disabled={!editable || first === asset}
              disabledReason={first === asset ? '这张图片排在最前面' : undefined}
              onClick={() => void makeFirst()}
            >
              {first === asset ? '已是首图' : '设为首图'}
            </ActionButton>
          )}
          <ActionButton size="small" onClick={close}>
            收起
          </ActionButton>
        </div>
      </div>
      <LargePhotos
        photos={[{ key: id, path: `${DRAFT_IMAGES}/${item.id}/${asset.file}` }]}
        shown={large}
        show={showLarge}
      />
    </div>
  );
}
