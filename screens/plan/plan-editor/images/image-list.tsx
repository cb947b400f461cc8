import { Table, type TableColumnType } from 'antd';
import { type ImageSlot, KIND_NAMES } from '../../../../contract/image-suite.ts';
import { Card } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { OutcomeLine } from '../../outcome-line.tsx';
import { PLACES } from '../actions.ts';
import type { Editor } from '../editor.ts';
import { StandardHero } from './standard-hero.tsx';

/** Each image of the plan, with what it says and shows. */
export function ImageList({ editor, images }: { editor: Editor; images: ImageSlot[] }) {
  const { form, preparation } = editor.job;
  const { input, output } = preparation.image_layers ?? {};
  const codes = ({ sku_ids }: ImageSlot) =>
    sku_ids.map(id => form.skus?.find(sku => sku.id === id)?.code || '已删除的SKU').join('、');
  const photos = preparation.attachments?.filter(({ dimensions }) => dimensions).length ?? 0;
  // These images are changed in their own workbench.
  const isPlannedElsewhere = Boolean(preparation.operation_plan?.image_draft?.image_plan_id);
  const columns: TableColumnType<ImageSlot>[] = [
    {
      title: '图片',
      width: 150,
      render: (_, image) => image.role_label ?? `${KIND_NAMES[image.kind]} · ${image.id}`,
    },
    { title: '文案', width: 150, dataIndex: 'copy' },
    { title: '画面', dataIndex: 'scene' },
    { title: '对应SKU', width: 120, render: (_, image) => codes(image) || '商品通用图' },
    ...(isPlannedElsewhere
      ? []
      : [
          {
            title: '标准主图',
            width: 300,
            render: (_: unknown, image: ImageSlot) => <StandardHero editor={editor} image={image} />,
          },
        ]),
    { title: '状态', width: 120, render: (_, image) => <ImageState image={image} /> },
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
        scroll={{ x: 700 }}
      />
      <OutcomeLine outcome={editor.state.outcomes[PLACES.hero]} />
    </Card>
  );
}

function ImageState({ image }: { image: ImageSlot }) {
  const { needs_refresh, needs_input, needs_processing, image_type } = image;
  if (needs_refresh) return <StatusTag status="待更新" />;
  if (needs_input || needs_processing)
    return <StatusTag status="待补齐" title={needs_processing ?? String(needs_input)} />;
  return image_type === 'standard_hero' ? '本机制作' : '已规划，待生产';
}
