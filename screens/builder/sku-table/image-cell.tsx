import type { RefSelectProps } from 'antd';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { DraftAsset } from '../../../contract/listings/drafts.ts';
import { RowButton } from '../../kit/page/index.ts';
import { describedCell } from '../../kit/sku-table/index.ts';
import { SkuImageThumb } from '../asset-thumb.tsx';
import { imageName } from '../image-name.ts';
import { ImageSelect } from '../image-select.tsx';
import { skuImages } from './images-to-choose.ts';
import type { SkuTableItem } from './item.ts';

interface Props {
  sku: string;
  number: number;
  /** What is wrong with the image. */
  mark: string | undefined;
  /** The image that the SKU has, if the draft still has it. */
  asset: DraftAsset | undefined;
  editable: boolean;
  /** The image comes from those that are made for the product. Until it is there, it may be made already. */
  isPlanned: boolean;
  draft: SkuTableItem;
  /** The images of the draft at the moment when the list is opened. */
  assets(): DraftAsset[];
  /** Takes an image from the computer. */
  pick: (() => void) | undefined;
  choose(image: string): void;
}

/**
 * The image of a SKU. A click on it opens the list of the draft's images. Only then there is a real select: a hundred would
 * take seconds to draw.
 */
export function ImageCell({
  sku,
  number,
  mark,
  asset,
  editable,
  draft,
  assets,
  pick,
  choose,
  ...props
}: Props) {
  const [open, setOpen] = useState(false);
  const image = useRef<HTMLButtonElement>(null);
  const list = useRef<RefSelectProps>(null);
  const id = draft.builder_id ?? draft.id;
  const label = `SKU图片-${sku}`;

  const close = () => {
    // When the seller has clicked on something else, the focus stays there.
    const hasFocus = list.current?.nativeElement.contains(document.activeElement);
    flushSync(() => setOpen(false));
    if (hasFocus) image.current?.focus({ preventScroll: true });
  };
  const pickInstead = () => {
    close();
    pick?.();
  };

  if (props.isPlanned)
    return (
      <span className="sku-picture" title="规划的图片做好并验收后，会放进商品">
        待放入
      </span>
    );
  return (
    <>
      <button
        ref={image}
        type="button"
        className="sku-picture"
        aria-label={label}
        aria-expanded={open}
        aria-haspopup="listbox"
        aria-description={describedCell(number, mark)}
        data-sku-id={sku}
        data-column="图片"
        data-marked={mark && true}
        title={asset ? `${imageName(asset)}，点击更换` : '选择对应图片'}
        tabIndex={-1}
        disabled={!editable}
        onClick={() => (pick && skuImages(assets()).length === 0 ? pick() : setOpen(true))}
      >
        {asset ? (
          <SkuImageThumb item={{ ...draft, id }} asset={asset} />
        ) : (
          <span className={mark && 'sku-mark'}>{mark ?? '选图'}</span>
        )}
      </button>
      {open && (
        <ImageSelect
          ref={list}
          className="sku-image-choice"
          aria-label={`选择${label}`}
          placeholder="选择对应图片"
          draft={id}
          images={skuImages(assets())}
          autoFocus
          defaultOpen
          value={asset?.id}
          popupRender={images => (
            <>
              {images}
              {pick && (
                <div className="sku-image-upload">
                  {/* The list would close with the focus, before the click. */}
                  <RowButton onMouseDown={event => event.preventDefault()} onClick={pickInstead}>
                    从电脑上传图片
                  </RowButton>
                </div>
              )}
            </>
          )}
          onSelect={choose}
          onOpenChange={open => open || close()}
        />
      )}
    </>
  );
}
