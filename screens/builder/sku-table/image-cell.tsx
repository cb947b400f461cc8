import type { RefSelectProps } from 'antd';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { DraftAsset } from '../../../contract/drafts.ts';
import { SkuImageThumb } from '../asset-thumb.tsx';
import { imageName } from '../image-name.ts';
import { ImageSelect } from '../image-select.tsx';
import { type SkuTableItem, skuImages } from './item.ts';
import { describedCell } from './text-cell.tsx';

interface Props {
  sku: string;
  number: number;
  /** What is wrong with the image. */
  mark: string | undefined;
  /** The image that the SKU has, if the draft still has it. */
  asset: DraftAsset | undefined;
  editable: boolean;
  draft: SkuTableItem;
  /** The images of the draft at the moment when the list is opened. */
  assets(): DraftAsset[];
  pick: (() => void) | undefined;
  choose(image: string): void;
}

/** The image of a SKU. A click on it takes an image from the computer, the list beside it one of the draft's images. */
export function ImageCell({ sku, number, mark, asset, editable, draft, assets, pick, choose }: Props) {
  const id = draft.builder_id ?? draft.id;
  return (
    <div>
      <button
        type="button"
        className="sku-image-upload"
        title={asset ? '更换图片' : undefined}
        aria-description={describedCell(number)}
        disabled={!editable || !pick}
        onClick={pick}
      >
        {asset ? <SkuImageThumb item={{ ...draft, id }} asset={asset} /> : '上传图片'}
      </button>
      <ImageChoice {...{ sku, number, mark, asset, assets, choose }} draft={id} disabled={!editable} />
    </div>
  );
}

interface ChoiceProps extends Pick<Props, 'sku' | 'number' | 'mark' | 'asset' | 'assets' | 'choose'> {
  /** The id of the draft. */
  draft: string;
  disabled: boolean;
}

/** A button that looks like a select and becomes one when it is opened. A hundred real ones would take seconds to draw. */
function ImageChoice({ sku, number, mark, asset, draft, disabled, assets, choose }: ChoiceProps) {
  const [open, setOpen] = useState(false);
  const closed = useRef<HTMLButtonElement>(null);
  const list = useRef<RefSelectProps>(null);
  const label = `SKU图片-${sku}`;

  const close = () => {
    // When the seller has clicked on something else, the focus stays there.
    const hasFocus = list.current?.nativeElement.contains(document.activeElement);
    flushSync(() => setOpen(false));
    if (hasFocus) closed.current?.focus({ preventScroll: true });
  };

  if (open)
    return (
      <ImageSelect
        ref={list}
        className="sku-image-choice"
        aria-label={label}
        placeholder="选择对应图片"
        draft={draft}
        images={skuImages(assets())}
        autoFocus
        defaultOpen
        value={asset?.id}
        onSelect={choose}
        onOpenChange={open => open || close()}
      />
    );
  return (
    <button
      ref={closed}
      type="button"
      role="combobox"
      className="sku-image-choice sku-image-closed"
      aria-label={label}
      aria-expanded={false}
      aria-haspopup="listbox"
      aria-description={describedCell(number, mark)}
      data-sku-id={sku}
      data-column="图片"
      data-marked={mark && true}
      title={asset && imageName(asset)}
      disabled={disabled}
      onClick={() => setOpen(true)}
    >
      {asset ? imageName(asset) || asset.id : <span className="sku-placeholder">选择对应图片</span>}
      {mark && <span className="sku-mark">{mark}</span>}
    </button>
  );
}
