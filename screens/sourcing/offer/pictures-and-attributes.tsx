/*
 * Lets the seller unfold the pictures and the attributes of an offer, and enlarge a picture. Both
 * folds are driven by state kept in Material. Window height and SKU count matter once, on the
 * first render, where they settle the order of the lines and whether the pictures start open.
 * Pictures keeps its own state for the enlarged photo, which is gone once the fold closes.
 */
import { memo, useState } from 'react';
import type { OfferExtract } from '../../../contract/sourcing/offers.ts';
import { type ImageSummary, PICTURE_KINDS, type SourcingImage } from '../../../contract/sourcing/preview.ts';
import { LargePhotos } from '../../kit/large-photos.tsx';
import { localImageUrl } from '../../kit/local-image.ts';
import { Fold } from './fold.tsx';

/** Below this height of the window, the pictures would take the place of the SKUs. */
const HIGH_WINDOW = 800;

interface Props {
  images: SourcingImage[];
  summary: ImageSummary;
  attributes: OfferExtract['attributes'];
  /** The pictures are unfolded at first, where the window is high enough. */
  hasRoom: boolean;
}

/** The pictures and the attributes of an offer, each behind a line that unfolds them. */
export const Material = memo(function Material({ images, summary, attributes, hasRoom }: Props) {
  const canShow = images.some(({ src }) => src);
  // The order of the lines stays, so that none moves away from the pointer.
  const [picturesFirst] = useState(hasRoom && window.innerHeight > HIGH_WINDOW);
  // The argument is only a starting value: later changes of the preview neither open nor close the
  // pictures. canShow is part of it because the line is disabled without pictures, and an open one
  // could not be closed.
  const [hasPictures, showPictures] = useState(picturesFirst && canShow);
  const [hasAttributes, showAttributes] = useState(false);
  // The keys let React match the two lines in either order. toReversed returns a new array and
  // leaves this one as it is.
  const folds = [
    <Fold
      key="pictures"
      isOpen={hasPictures}
      toggle={showPictures}
      disabled={!canShow}
      className={picturesFirst ? 'offer-fold-wide' : ''}
    >
      图片 <small>{summaryText(summary)}</small>
    </Fold>,
    <Fold key="attributes" isOpen={hasAttributes} toggle={showAttributes} disabled={attributes.length === 0}>
      商品属性（{attributes.length} 项）
    </Fold>,
  ];
  return (
    <div className="offer-material">
      {picturesFirst ? folds : folds.toReversed()}
      {hasAttributes && (
        <ul className="offer-attributes">
          {attributes.map(({ name, value }) => (
            <li key={`${name} ${value}`}>
              {name}：{value}
            </li>
          ))}
        </ul>
      )}
      {hasPictures && <Pictures images={images} />}
    </div>
  );
});

function Pictures({ images }: Pick<Props, 'images'>) {
  // Holds the key of the enlarged photo, not its position; null means that none is enlarged.
  const [shown, show] = useState<string | null>(null);
  // Pictures without a local file are left out, so the numbers in the alt texts count what is
  // visible. The kind is part of the key because the same address can occur under two kinds.
  const photos = images.flatMap(({ url, kind, src }) =>
    src ? [{ key: `${kind} ${url}`, path: src, kind }] : [],
  );
  return (
    <>
      <ul className="offer-pictures" aria-label="货源图片">
        {photos.map(({ key, path, kind }, index) => (
          <li key={key}>
            <button type="button" title={`${PICTURE_KINDS[kind]}，点击放大`} onClick={() => show(key)}>
              <img
                src={localImageUrl(path)}
                alt={`${PICTURE_KINDS[kind]} ${index + 1}`}
                loading="lazy"
                decoding="async"
              />
            </button>
          </li>
        ))}
      </ul>
      <LargePhotos photos={photos} shown={shown} show={show} />
    </>
  );
}

function summaryText({ total, saved, failed, limited, ai_selected, selected_counts }: ImageSummary): string {
  // Parts with a count of 0 become false and are filtered out. With 7 saved, 2 failed and 1 over
  // the limit, all three numbers are told; with no loss, the text just says that all are saved.
  const lost = [failed > 0 && `失败 ${failed} 张`, limited > 0 && `超出上限 ${limited} 张`].filter(Boolean);
  const outcome = lost.length > 0 ? [`已保存 ${saved} 张`, ...lost].join('，') : '全部已保存';
  const { primary, sku, detail } = selected_counts;
  // Without this case, an offer with no pictures would be reported as having all of them saved.
  if (total === 0) return '没有读到';
  return `共 ${total} 张，${outcome}；${ai_selected} 张用于方案：主图 ${primary}/SKU图 ${sku}/详情图 ${detail}`;
}
