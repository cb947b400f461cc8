import { type CSSProperties, useCallback, useState, useSyncExternalStore } from 'react';
import type { Draft, DraftAsset } from '../../contract/listings/drafts.ts';
import { type PreviewAddress, previewAddress, watchPreview } from './asset-previews.ts';
import { imageName, isSimulated } from './image-name.ts';
import './asset-thumb.css';

interface ThumbProps {
  /** The id of the draft. */
  draft: string;
  asset: DraftAsset;
  size: number;
  /** The texts that are shown until the image has been read, and when that fails. */
  texts: { loading: string; failed: string };
}

/** The image of a SKU, small enough for a row of the table. */
export function SkuImageThumb({ item, asset }: { item: Draft; asset: DraftAsset }) {
  const name = imageName(asset);
  return <AssetThumb draft={item.id} asset={asset} size={48} texts={{ loading: name, failed: name }} />;
}

/** An image of a draft. */
export function BuilderAssetThumb({
  id,
  asset,
  size = 90,
}: {
  id: string;
  asset: DraftAsset;
  size?: number;
}) {
  return (
    <AssetThumb draft={id} asset={asset} size={size} texts={{ loading: '加载中', failed: '无法显示' }} />
  );
}

function AssetThumb({ draft, asset, size, texts }: ThumbProps) {
  const { address, frame } = useAssetPreview(draft, asset);
  const [broken, setBroken] = useState<PreviewAddress>();
  const shown = address === broken ? null : address;
  return (
    <span ref={frame} className="asset-thumb" style={{ '--thumb-size': `${size}px` } as CSSProperties}>
      {shown ? (
        <img
          src={shown}
          alt={imageName(asset)}
          decoding="async"
          draggable={false}
          onError={() => setBroken(shown)}
        />
      ) : (
        <span>{address === undefined ? texts.loading : texts.failed}</span>
      )}
      {isSimulated(asset) && <small>模拟</small>}
    </span>
  );
}

/** The address of an image. It is read when the element with the reference `frame` comes into sight. */
function useAssetPreview(draft: string, { id, file }: DraftAsset) {
  const [inSight, setInSight] = useState(false);
  const frame = useCallback((element: HTMLElement) => {
    const observer = new IntersectionObserver(entries => {
      if (!entries.some(entry => entry.isIntersecting)) return;
      observer.disconnect();
      setInSight(true);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const watch = useCallback(
    (changed: () => void) => (inSight ? watchPreview(draft, { id, file }, changed) : () => {}),
    [inSight, draft, id, file],
  );
  return { frame, address: useSyncExternalStore(watch, () => previewAddress(draft, { id, file })) };
}
