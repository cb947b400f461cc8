/*
 * Shows one button for each kind of image and a dialog for working on the images of the chosen
 * kind. `preview` sets the kind, decides which images the dialog lists and opens it; `ImageList`
 * then does the sorting and classifying. Changes started in the dialog go through the wrapper from
 * `useFailureToasts`, while adding the very first images uses the page's own `change`. New drafts
 * come back through the `item` prop, so no images are kept in state here.
 */
import { message } from 'antd';
import { useCallback, useState } from 'react';
import type { AssetCategory, Draft, DraftWithImages } from '../../../contract/listings/drafts.ts';
import { builderImageCategories, usableImages } from '../../../contract/readiness/image-categories.ts';
import { ActionButton, ActionModal } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { NO_LIMIT } from '../../kit/time-limit.ts';
import { BuilderAssetThumb } from '../asset-thumb.tsx';
import { BusyTitle } from './busy-title.tsx';
import { ImageList } from './image-list.tsx';

/** Runs a command as an action, and shows the draft that it returns. Resolves when the action has ended. */
export type ChangeImages = (task: (draft: Draft) => Promise<DraftWithImages | null>) => Promise<void>;

interface Props {
  item: Draft;
  /**
   * Locks adding and editing, but a kind that has images can still be opened and looked at.
   */
  editable: boolean;
  busy: boolean;
  change: ChangeImages;
}

const NOT_SAVED = '商品还没有保存好，图片没有改动。关闭预览后可以再保存一次。';

const LEFT_OUT = '有文件没有加入，关闭预览就能看到原因';

const ADD_FOLDER = '选择一个文件夹，加入其中的图片';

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

/** A button for each kind of image, which opens the images behind it. Without any, it adds the first ones. */
export function ImagePreviews({ item, editable, busy, change }: Props) {
  // Keeps its value after the dialog closes, so the next `preview` call is what replaces it.
  const [category, setCategory] = useState<AssetCategory>('main');
  const [open, setOpen] = useState(false);
  /** There was none of this kind when the dialog opened, so it shows all images: some may belong here. */
  const [showsAll, showAll] = useState(false);
  // Grouped anew on each render, so an image that changes its category moves to the other button
  // as soon as `item` does.
  const kinds = builderImageCategories.map(({ value, label }) => ({
    value,
    label,
    images: item.assets.filter(asset => asset.category === value),
  }));
  const usable = usableImages(item);
  // Counts SKUs, not images: if two of three SKUs name a usable image, this is 2, even when both
  // name the same one. A form without SKUs gives 0.
  const pictured = item.form.skus?.filter(({ image }) => usable.has(image)).length ?? 0;
  // Needed for everything inside the dialog, including `ImageList`. The buttons on the page pass
  // `change` directly.
  const changeInDialog = useFailureToasts(change);
  const shown = kinds.find(({ value }) => value === category);
  // The caller picks the runner `by`, because the same command starts both from the page and from
  // the dialog.
  const add = (category: AssetCategory, by: ChangeImages) =>
    void by(({ id, revision }) =>
      invokeInBackground('builder.pick_images', { id, revision, category, folder: true }, NO_LIMIT),
    );
  // `showsAll` is fixed at the moment of opening. With no main image and five detail images,
  // opening the main kind lists all five, and the list stays whole after the first of them becomes
  // a main image. If it were derived on each render, the other four would vanish at that point.
  const preview = (value: AssetCategory) => {
    setCategory(value);
    showAll(item.assets.every(asset => asset.category !== value));
    setOpen(true);
  };
  return (
    <>
      <div className="image-kinds">
        {kinds.map(({ value, label, images }) =>
          images.length > 0 ? (
            <button
              key={value}
              type="button"
              data-kind={value}
              aria-label={`预览${label}`}
              title="点开可以添加、排序、换用途、替换或停用"
              onClick={() => preview(value)}
            >
              <KindName label={label} count={images.length} />
              <span className="image-kind-thumbs">
                {images.slice(0, MOST_THUMBNAILS).map(asset => (
                  <BuilderAssetThumb key={asset.id} id={item.id} asset={asset} size={48} />
                ))}
              </span>
            </button>
          ) : (
            value !== 'unused' && (
              <button
                key={value}
                type="button"
                data-kind={value}
                aria-label={`添加${label}`}
                title={item.assets.length > 0 ? '从已有图片里选，或添加文件夹里的图片' : ADD_FOLDER}
                disabled={!editable}
                onClick={() => (item.assets.length > 0 ? preview(value) : add(value, change))}
              >
                <KindName label={label} count={value === 'sku' && pictured > 0 ? undefined : 0} />
                <span className="image-kind-advice">
                  {value === 'sku' && pictured > 0 ? `${pictured} 个SKU已选好图片。` : GOOD_IMAGES[value]}
                </span>
              </button>
            )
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
        {category !== 'unused' && (
          <div className="controls">
            <ActionButton
              uiRole="add"
              title={ADD_FOLDER}
              disabled={!editable}
              onClick={() => add(category, changeInDialog)}
            >
              {`添加${shown?.label}`}
            </ActionButton>
            {showsAll && <span className="hint">也可以把下面图片的用途改为“{shown?.label}”</span>}
          </div>
        )}
        <ImageList
          draft={item.id}
          images={(showsAll ? item.assets : shown?.images) ?? []}
          editable={editable}
          busy={busy}
          change={changeInDialog}
        />
      </ActionModal>
    </>
  );
}

/** Without images of their own kind, SKUs can show others. Then a count would seem wrong. */
function KindName({ label, count }: { label: string; count: number | undefined }) {
  // Compares with undefined because a count of 0 must still be shown as “0 张”.
  return (
    <span>
      <strong>{label}</strong> {count !== undefined && `${count} 张`}
    </span>
  );
}

/** Shows failures as toasts, because the open dialog covers the messages of the page. */
function useFailureToasts(change: ChangeImages): ChangeImages {
  // Wraps a task so that its outcome is told here, and returns a function of the same type, which
  // lets the components below use it without knowing the difference.
  return useCallback(
    async task => {
      // Set only once the task is called. If `change` resolves without calling it, the flag is
      // still false and the seller reads `NOT_SAVED`.
      let saved = false;
      await change(async draft => {
        saved = true;
        try {
          const changed = await task(draft);
          if (changed?.left_out?.length) void message.warning(LEFT_OUT);
          return changed;
        } catch (failure) {
          // The failure ends here. Returning null means there is no draft to show, and the
          // surrounding action doesn't see an error that it would report a second time behind the
          // dialog.
          tellFailure(failure);
          return null;
        }
      });
      if (!saved) void message.error(NOT_SAVED);
    },
    [change],
  );
}
