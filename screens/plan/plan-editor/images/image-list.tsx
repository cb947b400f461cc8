/*
 * Lists the images of a plan with their words, picture, SKUs and state, and lets the seller turn a
 * main image into a standard one where that is allowed. The table's cells are drawn by small
 * components that take the editor and one image. StandardHero keeps its two choices to itself
 * until they are saved through the product. The outcome is filed under one key for all rows, so it
 * stands once below the table.
 */
import { Select, Table, type TableColumnType } from 'antd';
import { useState } from 'react';
import { drawingMethod } from '../../../../contract/images/drawn-images.ts';
import { type ImageSlot, KIND_NAMES } from '../../../../contract/images/planned-image.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { imagePicture, imageWords } from '../../image-words.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import type { Editor } from '../editor.ts';

const HERO_PLACE = 'standard_hero';
/**
 * The first entry is also the default for an image without a stored background.
 */
const BACKGROUNDS = [
  { value: '#ffffff', label: '白底' },
  { value: '#f5f5f5', label: '浅灰底' },
];

interface Props {
  editor: Editor;
  images: ImageSlot[];
  /** The seller can have main images drawn from a photo. */
  canChoose: boolean;
}

/** Each image of the plan, with what it says and shows. */
export function ImageList({ editor, images, canChoose }: Props) {
  const { form, preparation } = editor.job;
  const { input, output } = preparation.image_layers ?? {};
  // An id that the draft no longer has reads 已删除的SKU. An image without ids gives an empty text,
  // for which the column shows 商品通用图.
  const codes = ({ sku_ids }: ImageSlot) =>
    sku_ids.map(id => form.skus?.find(sku => sku.id === id)?.code || '已删除的SKU').join('、');
  // The names of images without a drawing method, for the hint below the table. They are built
  // with nameOf, so they match the first column.
  const open = images.filter(image => !drawingMethod(image)).map(image => nameOf(image, images));
  // Attachments without dimensions aren't counted as photos.
  const photos = preparation.attachments?.filter(({ dimensions }) => dimensions).length ?? 0;
  const columns: TableColumnType<ImageSlot>[] = [
    {
      title: '图片',
      width: 116,
      // The number in a name depends on all images of the plan, so the full list is passed and not
      // just the page on show.
      render: (_, image) => <span title={image.id}>{nameOf(image, images)}</span>,
    },
    { title: '文案', width: 140, render: (_, image) => imageWords(image) || '—' },
    { title: '画面', render: (_, image) => imagePicture(image) },
    { title: '对应SKU', width: 100, render: (_, image) => codes(image) || '商品通用图' },
    {
      title: '标准主图',
      width: 232,
      hidden: !canChoose,
      // Hidden along with its column when the seller can't choose.
      render: (_, image) => <StandardHero editor={editor} image={image} />,
    },
    { title: '状态', width: 116, render: (_, image) => <ImageState editor={editor} image={image} /> },
  ];
  return (
    <Card
      title="图片规划"
      note={
        <>
          商品照片：{photos} 张（{input?.state === 'confirmed' ? '已确认' : '待确认'}） · 图片计划：
          {images.length} 张 · 正式输出图：{output?.count ?? 0} 张（已验收）
        </>
      }
    >
      <Table
        size="small"
        rowKey="id"
        columns={columns}
        dataSource={images}
        pagination={{ pageSize: 8, hideOnSinglePage: true, showSizeChanger: false }}
        tableLayout="fixed"
        scroll={{ x: 760 }}
      />
      {canChoose && editor.editable && open.length > 0 && (
        <p className="hint">
          {open.join('、')}{' '}
          还没有画法，选好才能做图。主图在这里保存成标准主图，或在下面做成营销主图；详情图在下面选。
        </p>
      )}
      <OutcomeLine outcome={editor.state.outcomes[HERO_PLACE]} />
    </Card>
  );
}

/** Images without a role are counted. */
function nameOf({ role_label, kind, id }: ImageSlot, images: ImageSlot[]): string {
  // Position is taken among all images of the same kind, including those with a role. If the first
  // of two main images has a role and the second has none, the second is number 2.
  const alike = images.filter(image => image.kind === kind);
  return role_label ?? `${KIND_NAMES[kind]} ${alike.findIndex(image => image.id === id) + 1}`;
}

function ImageState({ editor, image }: ImageProps) {
  const { needs_refresh, needs_input, needs_processing, image_type } = image;
  // Only an image that needs nothing gets a plain text. With any of the three flags set, it gets a
  // tag and a button that leads to the page for images.
  if (!needs_refresh && !needs_input && !needs_processing)
    return image_type === 'standard_hero' ? '本机制作' : '已规划，待生产';
  // An image that needs a refresh reads 待更新 even if input is missing too.
  return (
    <>
      <StatusTag status={needs_refresh ? '待更新' : '待补齐'} />
      <RowButton onClick={() => void editor.navigate('plan-images')}>去处理</RowButton>
    </>
  );
}

interface ImageProps {
  editor: Editor;
  image: ImageSlot;
}

/** Lets a main image show the product alone, cut from one of its photos. */
function StandardHero({ editor, image }: ImageProps) {
  const { product, job, editable } = editor;
  // Undefined until the seller picks something, which lets the plan's own photo and background
  // show through.
  const [chosenPhoto, choosePhoto] = useState<string>();
  const [chosenBackground, chooseBackground] = useState<string>();
  // Must stay below the hooks, which React needs to run in the same order on each render.
  if (image.kind !== 'main' || image.purpose === 'marketing') return '—';
  // A photo fits only if it covers every SKU of the image. An image for SKUs A and B doesn't offer
  // a photo of A alone, while an image without SKUs takes any primary photo that has dimensions.
  const photos = (job.preparation.attachments ?? []).filter(
    ({ dimensions, role, sku_ids = [] }) =>
      dimensions && role === 'product_primary' && image.sku_ids.every(id => sku_ids.includes(id)),
  );
  // Looked up among the fitting photos, not taken straight from the reference. A photo that was
  // deleted or no longer fits gives undefined, which shows the placeholder and disables saving.
  const photo = photos.find(({ id }) => id === (chosenPhoto ?? image.reference_ids[0]))?.id;
  const { background: stored } = (image.recipe ?? {}) as { background?: string };
  // The seller's pick goes first, then the stored background, then white. With #f5f5f5 stored and
  // nothing picked, light grey is shown and would be saved again.
  const background = chosenBackground ?? stored ?? BACKGROUNDS[0]?.value;
  // Names no saves, because the picks live in this component and not in the product's unsaved
  // input. The photo is sent as the only reference of the image.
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
      { place: HERO_PLACE },
    );
  return (
    <div className="controls standard-hero">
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
