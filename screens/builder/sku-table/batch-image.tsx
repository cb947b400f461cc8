import { Select } from 'antd';
import { useState } from 'react';
import type { DraftAsset, DraftSku } from '../../../contract/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { type ChangeForm, eachSku } from '../draft-editor/index.ts';
import { imageOptions } from './item.ts';
import { withValues } from './row-values.ts';

interface Props {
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
export function BatchImage({ skus, assets, selected, editable, change }: Props) {
  const [chosen, setChosen] = useState<string>();
  const [done, setDone] = useState<ImageBatch | null>(null);
  const options = imageOptions(assets);
  // The image may have been removed from the draft.
  const image = options.find(({ value }) => value === chosen)?.value;
  const ticked = skus.filter(({ id }) => selected.includes(id));

  function setImages(image: string) {
    setDone({ image, before: new Map(ticked.map(sku => [sku.id, sku.image])) });
    change(withValues([...selected], { image }));
  }

  /** Restores only the images. Prices, texts and images that were changed afterwards stay. */
  function undo({ image, before }: ImageBatch) {
    change(eachSku(sku => (sku.image === image ? { ...sku, image: before.get(sku.id) ?? image } : sku)));
    setDone(null);
  }

  return (
    <div className="sku-batch">
      <Select
        className="sku-batch-image"
        aria-label="批量图片"
        placeholder="给勾选的规格选图片"
        showSearch={{ optionFilterProp: 'label' }}
        allowClear
        value={image}
        options={options}
        disabled={!editable}
        onChange={setChosen}
      />
      <ActionButton
        disabled={!editable || ticked.length === 0 || !image}
        disabledReason={ticked.length === 0 ? '请先勾选规格' : '请先选择图片'}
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
