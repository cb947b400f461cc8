/*
 * Fills one card with a title, a text and buttons that depend on how far the job is. Without a
 * main photo the buttons lead to choosing or adding one. With a main photo, textsFor picks the
 * words, and the buttons create an image plan or open the images editor. The editor's state is
 * shared by all of it: `editable` closes the buttons that plan, add or choose, and `outcomes`
 * supplies the lines above the empty state by place.
 */
import { PlusOutlined } from '@ant-design/icons';
import { areAllDrawn } from '../../../contract/images/drawn-images.ts';
import { plannedImages } from '../../../contract/images/plan-draft.ts';
import { hasMainPhoto, photosOf } from '../../../contract/products/photos.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { Card, EmptyState } from '../../kit/page/index.ts';
import type { PlannedJob } from '../open-product/index.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { addPhotos, PHOTOS_PLACE } from '../photos/change-photos.ts';
import type { Editor } from '../plan-editor/editor.ts';
import type { SectionProps } from '../sections/section.ts';
import { areChosenInEditor, lacksMethod, planImages, SUITE_PLACE } from './edit-planned-images.ts';
import { Notices } from './notices.tsx';
import { ImageStep } from './suite-bar.tsx';

interface Props extends SectionProps {
  editor: Editor;
  /** The images of the adopted plan can be made as they are. */
  areOrdered: boolean;
}

/** No image can be planned without a main photo. */
export function NoImages({ editor, product, navigate, areOrdered }: Props) {
  const { job, state } = editor;
  const { editable, outcomes } = state;
  // Spread into each step button. Props written after the spread replace these, which is how the
  // button for adding photos gets its plus icon in place of null.
  const button = { icon: null, disabled: !editable } as const;
  const plan = { ...button, onClick: () => void planImages(product), children: '创建图片规划' };
  const isChosen = areChosenInEditor(job);
  // A job that has photos but no main one is sent to 'plan-basic' to choose; a job with no photos
  // gets the button that adds them.
  const content = hasMainPhoto(job)
    ? {
        ...textsFor(job, areOrdered),
        actions: (
          <>
            {isChosen && <ActionButton onClick={() => editor.open('images')}>选择图片</ActionButton>}
            {areOrdered || isChosen ? <ActionButton {...plan} /> : <ImageStep {...plan} />}
          </>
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
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE]} />
      {/* Only images that can begin need the answer to its question. */}
      {areOrdered ? <Notices editor={editor} /> : <OutcomeLine outcome={outcomes[SUITE_PLACE]} />}
      <EmptyState {...content} />
    </Card>
  );
}

function textsFor(job: PlannedJob, areOrdered: boolean): { title: string; text: string } {
  const planned = plannedImages(job);
  // The first match wins from here down. A missing method outranks areOrdered in the title, so an
  // ordered plan with such an image isn't announced as ready.
  if (areChosenInEditor(job))
    return {
      title:
        (lacksMethod(job) && '有图片还没有画法') ||
        (areOrdered ? '图片可以按方案开始做' : '采用方案后就能做图'),
      text: '要换图片或场景，请点“选择图片”。也可以创建图片规划，换成另一套图片，不收费。',
    };
  if (areOrdered)
    return { title: '图片可以按方案开始做', text: '要先修改内容或照片，请创建图片规划。创建它不收费。' };
  // Has to come before the check of the length. Otherwise a job with drawn images would be told
  // that its plan is an old version.
  if (areAllDrawn(planned))
    return { title: '还没有图片规划', text: '图片规划列出每一张图片。它们用商品照片在本机绘制，不收费。' };
  // A missing list and an empty one are treated alike: both mean that there is no plan yet.
  return planned.images?.length
    ? {
        title: '图片规划要更新',
        text: '这是旧版图片规划。要调整内容、素材或风格，请创建可编辑图片规划。',
      }
    : { title: '还没有图片规划', text: '图片规划列出每一张图片要表达的内容。创建它不收费。' };
}
