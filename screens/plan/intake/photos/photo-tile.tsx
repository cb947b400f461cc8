/*
 * Draws one photo as a list item: a thumbnail that enlarges it, a menu button with its use, and a
 * line with a remark or the linked SKUs. The menu changes nothing here but whether the SKU dialog
 * is open; the other choices go to `intake` under the photo's `ref_key` and come back as new
 * props. Because the component is wrapped in `memo`, a change must arrive as a new object, not as
 * an edit of the old `photo`.
 */
import { DeleteOutlined, DownOutlined, LinkOutlined } from '@ant-design/icons';
import type { MenuProps } from 'antd';
import { memo, useRef, useState } from 'react';
import type { IntakeReceipt, PhotoRole } from '../../../../contract/intake.ts';
import { MenuButton } from '../../../kit/actions/index.ts';
import type { IntakeSkuRow } from '../sku-rows.ts';
import type { IntakePhotos } from './index.ts';
import { type IntakePhoto, isKnown, ROLES, remarkOn, skusOf } from './photo.ts';
import { SkuDialog } from './sku-dialog.tsx';

interface Props {
  photo: IntakePhoto;
  /** From 1. */
  position: number;
  receipt: IntakeReceipt | null;
  /** Nothing is known about the photo yet, but soon will be. */
  isWaiting: boolean;
  skus: readonly IntakeSkuRow[];
  disabled: boolean;
  intake: IntakePhotos;
  enlarge(key: string): void;
}

/** A photo, and what it is used for. */
export const PhotoTile = memo((props: Props) => {
  const { photo, position, receipt, isWaiting, skus, disabled, intake, enlarge } = props;
  const { ref_key, name, handed, role } = photo;
  const [linking, setLinking] = useState(false);
  const tile = useRef<HTMLLIElement>(null);
  // Decides both the ticked menu entry and the button's text. Without a known role nothing is
  // ticked, and the button says “待识别” while waiting and “未识别” afterwards.
  const hasRole = isKnown(photo, receipt);
  // A remark takes the place of the linked SKUs in the line below the photo. While waiting it is
  // empty, so the SKUs show.
  const remark = isWaiting ? '' : remarkOn(photo, receipt);
  // An id without a row in `skus` is shown as it is, so the link doesn't vanish from sight.
  const linked = skusOf(photo, skus)
    .map(id => skus.find(({ value }) => value === id)?.label ?? id)
    .join('、');

  /** The focus goes to the photo that takes the place. */
  const remove = () => {
    // The neighbours are read before the removal, since an element taken out of the list has none.
    // The next photo is preferred, then the one before; for the last photo left, both are null and
    // the focus isn't moved.
    const { nextElementSibling, previousElementSibling } = tile.current ?? {};
    intake.remove(ref_key);
    (nextElementSibling ?? previousElementSibling)?.querySelector<HTMLElement>('.ant-btn')?.focus();
  };
  const menu: MenuProps = {
    items: [
      {
        type: 'group',
        label: '这张照片用来',
        children: Object.entries(ROLES).map(([key, { long }]) => ({ key, label: long })),
      },
      { type: 'divider' },
      ...(skus.length > 0 ? [{ key: 'skus', label: '对应的SKU…', icon: <LinkOutlined /> }] : []),
      { key: 'remove', label: '删除照片', icon: <DeleteOutlined />, danger: true },
    ],
    selectable: true,
    selectedKeys: hasRole ? [role] : [],
    // The two fixed keys are tested first, and what remains comes from `ROLES`, which is what the
    // cast relies on. A role named `skus` or `remove` would never reach `setRole`.
    onClick({ key }) {
      if (key === 'skus') setLinking(true);
      else if (key === 'remove') remove();
      else intake.setRole(ref_key, key as PhotoRole);
    },
  };
  return (
    <li ref={tile} className="photo-tile" data-main={role === 'product_primary'}>
      <button
        type="button"
        className="photo-thumb"
        aria-label={`放大第${position}张照片`}
        title={name}
        disabled={!handed}
        onClick={() => enlarge(ref_key)}
      >
        {handed && <img src={handed.preview} alt={name} decoding="async" draggable={false} />}
      </button>
      <MenuButton
        type="text"
        size="small"
        icon={<DownOutlined />}
        iconPlacement="end"
        aria-label={`第${position}张照片的用途`}
        disabled={disabled || !handed}
        menu={menu}
      >
        {hasRole ? ROLES[role].short : isWaiting ? '待识别' : '未识别'}
      </MenuButton>
      <small className={remark && 'intake-open'} title={linked}>
        {remark || linked}
      </small>
      {linking && (
        <SkuDialog
          photo={photo}
          skus={skus}
          save={ids => intake.setSkus(ref_key, ids)}
          close={() => setLinking(false)}
        />
      )}
    </li>
  );
});
