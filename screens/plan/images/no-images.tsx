import { PlusOutlined } from '@ant-design/icons';
import { hasMainPhoto, photosOf } from '../../../contract/product-photos.ts';
import { Card, EmptyState } from '../../kit/page/index.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { addPhotos, PHOTOS_PLACE } from '../photos/product-photos.ts';
import type { Editor } from '../plan-editor/editor.ts';
import type { SectionProps } from '../sections/section.ts';
import { DESIGNED, SUITE_PLACE } from './edited-draft.ts';
import { ImageStep } from './suite-bar.tsx';

/** No image can be planned without a main photo. */
export function NoImages({ editor, product, navigate }: SectionProps & { editor: Editor }) {
  const { job, state } = editor;
  const { editable, outcomes } = state;
  const { adopted, proposed } = job.preparation.operation_plan ?? {};
  const hasOldImages = Boolean((proposed ?? adopted)?.images?.length);
  const button = { icon: null, disabled: !editable } as const;
  const content = hasMainPhoto(job)
    ? {
        title: hasOldImages ? '图片规划要更新' : '还没有图片规划',
        text: hasOldImages
          ? '这是旧版图片规划。要调整内容、素材或风格，请创建可编辑图片规划。'
          : '图片规划列出每一张图片要表达的内容。创建它不收费。',
        actions: (
          <ImageStep {...button} onClick={() => void planImages(product)}>
            创建图片规划
          </ImageStep>
        ),
      }
    : {
        title: '先选一张主照片',
        text: '尚未创建图片规划。所有图片都照着主照片做，选好后这里会列出每一张。',
        actions:
          photosOf(job).length > 0 ? (
            <ImageStep {...button} onClick={() => void navigate('plan-basic')}>
              去选主照片
            </ImageStep>
          ) : (
            <ImageStep {...button} icon={<PlusOutlined />} onClick={() => void addPhotos(product)}>
              添加照片
            </ImageStep>
          ),
      };
  return (
    <Card title="图片规划">
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE] ?? outcomes[SUITE_PLACE]} />
      <EmptyState {...content} />
    </Card>
  );
}

function planImages(product: OpenProduct) {
  return product.act(
    'sop.preparation_image_workbench',
    { operation: 'generate', ...DESIGNED },
    { place: SUITE_PLACE },
  );
}
