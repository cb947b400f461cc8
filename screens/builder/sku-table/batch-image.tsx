/*
 * Offers the draft's images and passes the chosen one to setImages when the button is pressed.
 * Until then the choice is kept only here, so picking an image changes no SKU. The parent makes
 * the change itself, for the same ticked ids.
 */
import { useState } from 'react';
import type { DraftAsset, DraftSku } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { ImageSelect } from '../image-select.tsx';
import { skuImages } from './images-to-choose.ts';

interface Props {
  /** The id of the draft with the images. */
  draft: string;
  skus: DraftSku[];
  assets: DraftAsset[];
  selected: readonly string[];
  editable: boolean;
  setImages(image: string): void;
}

/** One image for all ticked SKUs. */
export function BatchImage({ draft, skus, assets, selected, editable, setImages }: Props) {
  const [chosen, setChosen] = useState<string>();
  const images = skuImages(assets);
  // The image may have been removed from the draft.
  const image = images.find(({ id }) => id === chosen)?.id;
  // An id in selected that has no SKU doesn't count. With 1 and 9 ticked and SKUs 1 and 2 in the
  // form, one SKU is ticked; with 9 alone, the button stays closed.
  const ticked = skus.filter(({ id }) => selected.includes(id));

  return (
    <div className="sku-batch">
      <ImageSelect
        className="sku-batch-image"
        aria-label="批量图片"
        placeholder="给勾选的SKU选图片"
        draft={draft}
        images={images}
        allowClear
        value={image}
        disabled={!editable}
        onChange={setChosen}
      />
      <ActionButton
        disabled={!editable || ticked.length === 0 || !image}
        disabledReason={ticked.length === 0 ? '请先勾选SKU' : '请先选择图片'}
        onClick={() => image && setImages(image)}
      >
        应用到勾选
      </ActionButton>
    </div>
  );
}
