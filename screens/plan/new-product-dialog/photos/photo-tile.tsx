/*
 * Fits one photo of the intake into the shared photo tile: the role, remark and SKU names are
 * worked out here at each render, and choices in the menu become calls to the intake. Only whether
 * the SKU dialog is open is kept here.
 */
import { DeleteOutlined, LinkOutlined } from '@ant-design/icons';
import { memo, useRef, useState } from 'react';
import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import { PhotoTile } from '../../photos/photo-tile.tsx';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import type { IntakePhotos } from './index.ts';
import { remarkOn } from './photo-remark.ts';
import { type IntakePhoto, isKnown, skusOf } from './photo-role-and-skus.ts';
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

/** A photo of a new product. */
export const IntakePhotoTile = memo((props: Props) => {
  // Because of memo, a parent's render reaches the tile only when a prop is another value or
  // object. A photo changed in place wouldn't be drawn again; it has to be replaced, as the intake
  // does.
  const { photo, position, receipt, isWaiting, skus, disabled, intake, enlarge } = props;
  const { ref_key, name, handed, role } = photo;
  // The dialog is mounted only while this is true, so it starts from the photo's current SKUs each
  // time.
  const [linking, setLinking] = useState(false);
  const tile = useRef<HTMLLIElement>(null);

  /** The focus goes to the photo that takes the place. */
  const remove = () => {
    // The neighbours are read before the removal, because an element taken out of the list has
    // none. Of three photos, removing the second focuses the third, and removing the third focuses
    // the second. The last one left has no neighbour, so no focus is set.
    const { nextElementSibling, previousElementSibling } = tile.current ?? {};
    intake.remove(ref_key);
    (nextElementSibling ?? previousElementSibling)?.querySelector<HTMLElement>('.ant-btn')?.focus();
  };
  return (
    <>
      <PhotoTile
        ref={tile}
        position={position}
        name={name}
        preview={handed?.preview}
        role={isKnown(photo, receipt) ? role : undefined}
        withoutRole={isWaiting ? '待识别' : '未识别'}
        setRole={role => intake.setRole(ref_key, role)}
        actions={{
          items: [
            ...(skus.length > 0 ? [{ key: 'skus', label: '对应的SKU…', icon: <LinkOutlined /> }] : []),
            { key: 'remove', label: '删除照片', icon: <DeleteOutlined />, danger: true },
          ],
          // Every key but "skus" removes the photo, so a further menu item needs its own branch
          // here.
          take: key => (key === 'skus' ? setLinking(true) : remove()),
        }}
        remark={isWaiting ? '' : remarkOn(photo, receipt)}
        skus={skusOf(photo)
          .map(id => skus.find(({ value }) => value === id)?.label ?? id)
          .join('、')}
        disabled={disabled}
        enlarge={() => enlarge(ref_key)}
      />
      {linking && (
        <SkuDialog
          photo={photo}
          skus={skus}
          save={ids => intake.setSkus(ref_key, ids)}
          close={() => setLinking(false)}
        />
      )}
    </>
  );
});
