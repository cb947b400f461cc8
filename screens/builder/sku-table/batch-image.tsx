import { useState } from 'react';
import type { DraftAsset, DraftSku } from '../../../contract/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { type ChangeForm, eachSku } from '../draft-editor/index.ts';
import { ImageSelect } from '../image-select.tsx';
import { skuImages } from './item.ts';
import { withValues } from './row-values.ts';

interface Props {
  /** The id of the draft with the images. */
  draft: string;
  skus: DraftSku[];
  assets: DraftAsset[];
  selected: readonly string[];
  editable: boolean;
  change: ChangeForm;
}

/** The image that was set for many SKUs, and the images that they had before. */
interface ImageBatch {
  image: string;
  before: Map<string, string>;
}

/** Sets one image for all ticked SKUs, and can undo that. */
export function BatchImage({ draft, skus, assets, selected, editable, change }: Props) {
  const [chosen, setChosen] = useState<string>();
  const [done, setDone] = useState<ImageBatch | null>(null);
  const images = skuImages(assets);
  // The image may have been removed from the draft.
  const image = images.find(({ id }) => id === chosen)?.id;
  const ticked = skus.filter(({ id }) => selected.includes(id));

  function setImages(image: string) {
    setDone({ image, before: new Map(ticked.map(sku => [sku.id, sku.image])) });
    change(withValues([...selected], { image }));
  }

  /** Restores only the images. Prices, texts and images that were changed afterwards stay. */
  function undo({ image, before }: ImageBatch) {
    change(
      eachSku(
        (sku): DraftSku => (sku.image === image ? { ...sku, image: before.get(sku.id) ?? image } : sku),
      ),
    );
    setDone(null);
  }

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
      <ActionButton
        disabled={!editable || !done}
        disabledReason="没有可撤销的批量图片"
        onClick={() => done && undo(done)}
      >
        撤销
      </ActionButton>
    </div>
  );
}
