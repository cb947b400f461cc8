import { type RefSelectProps, Select, type SelectProps } from 'antd';
import type { Ref } from 'react';
import type { DraftAsset } from '../../contract/listings/drafts.ts';
import { BuilderAssetThumb } from './asset-thumb.tsx';
import { imageName } from './image-name.ts';
import './image-select.css';

interface Props extends Omit<SelectProps<string>, 'options' | 'optionRender' | 'labelRender' | 'showSearch'> {
  ref?: Ref<RefSelectProps>;
  /** The id of the draft that has the images. */
  draft: string;
  images: DraftAsset[];
  /** How the seller finds an image in the list. */
  nameOf?(image: DraftAsset): string;
}

/** A choice of a draft's images. File names alone tell little, so each image stands beside its name. */
export function ImageSelect({ draft, images, nameOf = imageName, value, ...select }: Props) {
  const named = (id: unknown, size: number) => {
    const image = images.find(image => image.id === id);
    return image && <NamedImage draft={draft} image={image} name={nameOf(image)} size={size} />;
  };
  return (
    <Select
      notFoundContent={images.length > 0 ? '没有找到，换个词试试' : '还没有图片，请先添加图片'}
      {...select}
      showSearch={{ optionFilterProp: 'label' }}
      popupMatchSelectWidth={280}
      // In the smallest window, there is room for this above or below each field. A longer list would cover it.
      listHeight={300}
      // The image may have been removed from the draft.
      value={images.some(({ id }) => id === value) ? value : undefined}
      options={images.map(image => ({ value: image.id, label: nameOf(image) || image.id }))}
      optionRender={option => named(option.value, 48)}
      labelRender={label => named(label.value, 20)}
    />
  );
}

interface NamedProps {
  /** The id of the draft. */
  draft: string;
  image: DraftAsset;
  name?: string;
  size?: number;
}

export function NamedImage({ draft, image, name = imageName(image), size = 48 }: NamedProps) {
  return (
    <span className="named-image" title={name}>
      <BuilderAssetThumb id={draft} asset={image} size={size} />
      <span>{name || image.id}</span>
    </span>
  );
}
