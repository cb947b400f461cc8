import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import { RowButton } from '../../kit/page/index.ts';
import { ProductPhoto } from './small-pictures.tsx';

/** In pixels. */
export const SKU_PICTURE_SIZE = 40;

interface Props {
  /** The name of the SKU. */
  sku: string;
  /** Null when it isn't on screen yet, undefined when the SKU lacks one. */
  photo: PlanMaterial | null | undefined;
  disabled: boolean;
  choose(): void;
}

/** In the row of a SKU: the photo from which its image is made. */
export function SkuPhoto({ sku, photo, disabled, choose }: Props) {
  return (
    <div className="sku-photo">
      <SkuPicture photo={photo} />
      <RowButton disabled={disabled} aria-label={`${photo ? '更换' : '选择'}照片 ${sku}`} onClick={choose}>
        {photo ? '更换' : '选择'}
      </RowButton>
    </div>
  );
}

/** The same photo alone. */
export function SkuPicture({ photo }: Pick<Props, 'photo'>) {
  return (
    <ProductPhoto photo={photo} size={SKU_PICTURE_SIZE} missing={photo === null ? undefined : '缺照片'} />
  );
}
