/*
 * Lets the seller pick the photo for one or several SKUs and saves the choice at once. `left`
 * holds the SKUs still to be served and `marked` those that the next click serves. Each successful
 * choice takes the marked ones out of `left`, and the dialog closes when none remain. Adding a
 * single new photo leads into the same `choose`, so both ways follow the same rules.
 */
import { CloseOutlined, PlusOutlined } from '@ant-design/icons';
import { Checkbox } from 'antd';
import { useState } from 'react';
import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import { photoId, photoOfSku, photosOf } from '../../../contract/products/photos.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { ActionButton, ActionModal, RunButton, useFocusAfter } from '../../kit/actions/index.ts';
import { EmptyState, LoadingState } from '../../kit/page/index.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { addPhotos, choosePhoto, PHOTOS_PLACE } from './change-photos.ts';
import { LOST, ROLES } from './roles.ts';
import { SkuGroups } from './sku-groups.tsx';
import './photos.css';

interface Props {
  product: OpenProduct;
  /** Undefined until they have been read. */
  photos: PlanMaterial[] | undefined;
  /** The ids of the SKUs that get the photo. */
  skus: string[];
  close(): void;
}

/**
 * Says from which photo the images of SKUs are made. A click on the photo is enough. When it shows only some of several SKUs,
 * the dialog goes on with the others.
 */
export function ChoosePhoto({ product, photos, skus, close }: Props) {
  // The hooks stand before anything that depends on the photos, since they must run in the same
  // order in every render, also while the photos are being read.
  useFocusAfter();
  const { job, editable, outcomes } = useProduct(product);
  const [forAll, setForAll] = useState(false);
  const [saving, setSaving] = useState(false);
  // `skus` is just the starting value of both states. A later change of the prop doesn't reach
  // them.
  const [left, setLeft] = useState(skus);
  const [marked, mark] = useState(skus);
  const all = job?.form.skus ?? [];
  // Set when the dialog was opened for one SKU. It then offers the checkbox for all SKUs instead
  // of the groups to mark.
  const only = skus.length === 1 ? all.find(({ id }) => id === skus[0]) : undefined;
  // The photo that the SKU has now, shown as the pressed one. With several SKUs there is none to
  // show.
  const current = only && job && photoOfSku(job)(only.id);
  // The outcome is kept in the product under a place that other photo actions use too, so it is
  // cleared here. Otherwise an old message would still be there after the dialog has closed.
  const leave = () => {
    product.tell(PHOTOS_PLACE, null);
    close();
  };
  // Takes the `asset_id` of a photo, not the `id` that serves as the key in the list.
  const choose = async (photo: string) => {
    if (saving || marked.length === 0) return;
    setSaving(true);
    // `forAll` can be ticked only when the dialog is for one SKU. That SKU is still the marked
    // one, so nothing is left afterwards and the dialog closes.
    const isDone = await choosePhoto(product, photo, forAll ? all.map(({ id }) => id) : marked);
    setSaving(false);
    // After a failure the marks stay, so the seller can click again, and the outcome line says
    // what went wrong.
    if (!isDone) return;
    // With three SKUs left and two of them marked, one remains: the dialog stays open for it, and
    // its title counts 1.
    const others = left.filter(id => !marked.includes(id));
    if (others.length === 0) return leave();
    setLeft(others);
    // A double click must not give them the same photo.
    mark([]);
  };
  // Finds the new photo by comparing the ids before and after, because `addPhotos` returns
  // nothing.
  const addAndChoose = async () => {
    const ids = () => {
      // Read from the product each time: the `job` of this render doesn't change while the dialog
      // for files is open.
      const { job } = product.state();
      return job ? photosOf(job).map(photoId) : [];
    };
    const before = new Set(ids());
    await addPhotos(product);
    // `added` is undefined when nothing is new, such as after a cancelled dialog or for a lost
    // photo that was added again under its id. With two or more new photos, the seller has to
    // click one.
    const [added, ...others] = ids().filter(id => !before.has(id));
    // Who adds a single photo here means it for these SKUs.
    if (added && others.length === 0) await choose(added);
  };
  // Stands in the footer when there are photos and in the empty state when there are none, so it
  // is never shown twice.
  const add = (
    <RunButton icon={<PlusOutlined />} disabled={!editable || saving} run={addAndChoose}>
      添加照片
    </RunButton>
  );
  return (
    <ActionModal
      open
      title={only ? `选择“${skuLabel(only)}”的照片` : `选择 ${left.length} 个SKU的照片`}
      footer={
        photos?.length ? (
          <>
            <ActionButton icon={<CloseOutlined />} onClick={leave}>
              关闭
            </ActionButton>
            {add}
          </>
        ) : null
      }
      onCancel={leave}
    >
      {photos === undefined ? (
        <LoadingState text="正在读取照片…" />
      ) : photos.length === 0 ? (
        <EmptyState title="还没有商品照片" text="SKU图按商品的真实照片制作。" actions={add} />
      ) : (
        <div className="photo-choices">
          <p className="hint">
            {saving
              ? '正在保存…'
              : only
                ? 'SKU图按选中的照片制作，同一张照片可以用于多个SKU。'
                : 'SKU图按选中的照片制作。先勾选照片里的SKU，再点照片，其余的接着选。'}
          </p>
          {!only && (
            <SkuGroups skus={all.filter(({ id }) => left.includes(id))} marked={marked} mark={mark} />
          )}
          {only && all.length > 1 && (
            <Checkbox checked={forAll} onChange={({ target }) => setForAll(target.checked)}>
              用于全部 {all.length} 个SKU
            </Checkbox>
          )}
          <ul className="photo-grid">
            {photos.map((photo, index) => (
              <li key={photo.id} className="photo-tile">
                <button
                  type="button"
                  className="photo-thumb photo-choice"
                  aria-label={`选第${index + 1}张照片`}
                  aria-pressed={photo.id === current?.id}
                  title={photo.name}
                  disabled={!editable || !photo.data_url}
                  onClick={() => void choose(photo.asset_id)}
                >
                  {photo.data_url && <img src={photo.data_url} alt={photo.name} draggable={false} />}
                </button>
                <small>{photo.data_url ? (ROLES[photo.role as PhotoRole]?.short ?? photo.name) : LOST}</small>
              </li>
            ))}
          </ul>
        </div>
      )}
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE]} />
    </ActionModal>
  );
}
