/*
 * Offers a photo and a background for a main image that isn't a marketing image, and saves both as
 * a standard_hero recipe. Choices live in local state and go before what the image has stored, so
 * nothing reaches the plan until the save button is pressed.
 */
import { Select } from 'antd';
import { useState } from 'react';
import type { ImageSlot } from '../../../../contract/image-suite.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { PLACES } from '../actions.ts';
import type { Editor } from '../editor.ts';

const BACKGROUNDS = [
  { value: '#ffffff', label: '白底' },
  { value: '#f5f5f5', label: '浅灰底' },
];

/** Lets a main image show the product alone, cut from one of its photos. */
export function StandardHero({ editor, image }: { editor: Editor; image: ImageSlot }) {
  const { product, job, editable } = editor;
  const [chosenPhoto, choosePhoto] = useState<string>();
  const [chosenBackground, chooseBackground] = useState<string>();
  if (image.kind !== 'main' || image.purpose === 'marketing') return '—';
  // A photo must cover every SKU of the image: one listed for s1 alone doesn't fit an image for s1
  // and s2. A photo without SKUs fits only an image without any.
  const photos = (job.preparation.attachments ?? []).filter(
    ({ dimensions, role, sku_ids = [] }) =>
      dimensions && role === 'product_primary' && image.sku_ids.every(id => sku_ids.includes(id)),
  );
  // Looked up among the fitting photos, so a stored reference that no longer fits becomes
  // undefined. The select is then empty and saving is disabled.
  const photo = photos.find(({ id }) => id === (chosenPhoto ?? image.reference_ids[0]))?.id;
  const { background: stored } = (image.recipe ?? {}) as { background?: string };
  // The seller's choice comes first, then the stored background, then white.
  const background = chosenBackground ?? stored ?? BACKGROUNDS[0]?.value;
  const save = () =>
    product.act(
      'sop.preparation_plan_copy_set',
      {
        image_recipes: [
          {
            id: image.id,
            image_type: 'standard_hero',
            recipe: { version: 1, background },
            reference_ids: [photo],
          },
        ],
      },
      { place: PLACES.hero },
    );
  return (
    <div className="controls">
      <Select
        size="small"
        aria-label={`标准主图参考 ${image.id}`}
        placeholder="选择商品照片"
        disabled={!editable}
        options={photos.map(({ id, name }) => ({ value: id, label: name }))}
        value={photo}
        onChange={choosePhoto}
      />
      <Select
        size="small"
        aria-label={`标准主图背景 ${image.id}`}
        disabled={!editable}
        options={BACKGROUNDS}
        value={background}
        onChange={chooseBackground}
      />
      <RunButton size="small" disabled={!editable || !photo} run={save}>
        保存
      </RunButton>
    </div>
  );
}
