/*
 * Lets the seller pick the SKUs of one photo. The choice stays a draft in the dialog and reaches
 * the caller through `save` only on OK; cancelling just closes.
 */
import { Select } from 'antd';
import { useState } from 'react';
import { ActionModal, useFocusAfter } from '../../../kit/actions/index.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import { type IntakePhoto, skusOf } from './photo-role-and-skus.ts';

interface Props {
  photo: IntakePhoto;
  skus: readonly IntakeSkuRow[];
  save(sku_ids: string[]): void;
  close(): void;
}

/** Says which SKUs a photo shows. */
export function SkuDialog({ photo, skus, save, close }: Props) {
  useFocusAfter();
  // Read once, on mounting: another photo needs a freshly mounted dialog, or the old choice would
  // stay.
  const [chosen, setChosen] = useState(() => skusOf(photo));
  return (
    <ActionModal
      open
      title="指定照片里的SKU"
      okText="保存"
      onOk={() => {
        // An empty choice is saved too, as an empty list.
        save(chosen);
        close();
      }}
      onCancel={close}
    >
      <div className="photo-skus">
        <img src={photo.handed?.preview} alt={photo.name} />
        <Select
          autoFocus
          mode="multiple"
          aria-label="对应的SKU"
          placeholder="可指定对应SKU"
          options={skus.map(({ value, label }) => ({ value, label }))}
          optionFilterProp="label"
          value={chosen}
          onChange={setChosen}
        />
      </div>
    </ActionModal>
  );
}
