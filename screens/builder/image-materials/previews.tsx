import { message } from 'antd';
import { useCallback, useState } from 'react';
import type { AssetCategory, Draft } from '../../../contract/drafts.ts';
import { builderImageCategories } from '../../../contract/readiness/index.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { BuilderAssetThumb } from '../asset-thumb.tsx';
import { BusyTitle } from './busy-title.tsx';
import { ImageList } from './image-list.tsx';

/** Runs a command as an action, and shows the draft that it returns. Resolves when the action has ended. */
export type ChangeImages = (task: (draft: Draft) => Promise<Draft | null>) => Promise<void>;

interface Props {
  item: Draft;
  editable: boolean;
  busy: boolean;
  change: ChangeImages;
}

const NOT_SAVED = '商品还没有保存好，图片没有改动。关闭预览后可以再保存一次。';

/** More don't fit into the widest button. */
const MOST_THUMBNAILS = 8;

/** Advice for each kind of image. */
const GOOD_IMAGES: Record<AssetCategory, string> = {
  main: '首图干净清楚，再配几张细节和使用场景。',
  detail: '按顺序讲清卖点、尺寸和用法。',
  sku: '每个规格一张，颜色和款式对得上。',
  qualification: '类目要求时，放清晰完整的证书。',
  unused: '',
};

/** A button for each kind of image, which opens the images behind it. */
export function ImagePreviews({ item, editable, busy, change }: Props) {
  const [category, setCategory] = useState<AssetCategory>('main');
  const [open, setOpen] = useState(false);
  const kinds = builderImageCategories.map(({ value, label }) => ({
    value,
    label,
    images: item.assets.filter(asset => asset.category === value),
  }));
  const changeInDialog = useFailureToasts(change);
  const shown = kinds.find(({ value }) => value === category);
  const preview = (value: AssetCategory) => {
    setCategory(value);
    setOpen(true);
  };
  return (
    <>
      <div className="image-kinds">
        {kinds.map(
          ({ value, label, images }) =>
            (value !== 'unused' || images.length > 0) && (
              <button
                key={value}
                type="button"
                data-kind={value}
                aria-label={`预览${label}`}
                onClick={() => preview(value)}
              >
                <span>
                  <strong>{label}</strong> {images.length} 张
                </span>
                {images.length > 0 ? (
                  <span className="image-kind-thumbs">
                    {images.slice(0, MOST_THUMBNAILS).map(asset => (
                      <BuilderAssetThumb key={asset.id} id={item.id} asset={asset} size={48} />
                    ))}
                  </span>
                ) : (
                  <span className="image-kind-advice">{GOOD_IMAGES[value]}</span>
                )}
              </button>
            ),
        )}
      </div>
      <ActionModal
        title={<BusyTitle text={`${shown?.label ?? '图片'}预览`} busy={busy} />}
        width="80%"
        footer={null}
        destroyOnHidden
        open={open}
        onCancel={() => setOpen(false)}
      >
        <ImageList
          draft={item.id}
          images={shown?.images ?? []}
          editable={editable}
          busy={busy}
          change={changeInDialog}
        />
      </ActionModal>
    </>
  );
}

/** Shows failures as toasts, because the open dialog covers the messages of the page. */
function useFailureToasts(change: ChangeImages): ChangeImages {
  return useCallback(
    async task => {
      let saved = false;
      await change(async draft => {
        saved = true;
        try {
          return await task(draft);
        } catch (failure) {
          tellFailure(failure);
          return null;
        }
      });
      if (!saved) void message.error(NOT_SAVED);
    },
    [change],
  );
}
