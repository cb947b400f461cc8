import { KeyOutlined, PictureOutlined } from '@ant-design/icons';
import { type ReactNode, useState } from 'react';
import {
  costText,
  NOTHING_PAID,
  type PaidImage,
  paidRequests,
  rangeText,
  retriesText,
} from '../../../contract/images/costs.ts';
import {
  areAllDrawn,
  areDesigned,
  areOnlyPartsPainted,
  drawingMethod,
} from '../../../contract/images/drawn-images.ts';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { partsOf, partsText, wantedParts } from '../../../contract/images/painted-parts.ts';
import { plannedImages } from '../../../contract/images/plan-draft.ts';
import { type ImageSlot, isWaiting } from '../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../contract/listings/drafts.ts';
import { ImageChannelDialog } from '../../image-channels/index.ts';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { useModelPrice } from '../../kit/page/index.ts';
import { useSimulation } from '../../kit/payer.ts';
import { hasPlan } from '../generate-plan.ts';
import { areMadeHere, imageProgress } from '../image-progress.ts';
import { imageOrder } from '../image-source.ts';
import type { Editor } from '../plan-editor/editor.ts';
import { type Maker, useChannel } from './chosen-channel.tsx';
import { editedDraft, isHandedOver, lacksMethod, saveDraft } from './edit-planned-images.ts';
import { openSet, readPayers } from './oneclick/open-sets.ts';
import { isOrderCurrent } from './order-still-fits.ts';
import { SuiteMenu } from './planning/index.tsx';
import { type MadeImage, madeBefore } from './reused-images.ts';
import { startImages } from './start-images.ts';
import { duringStep, STEPS, useStep } from './step-under-way.ts';
import { ImageStep, SuiteBar } from './suite-bar.tsx';

interface Props {
  editor: Editor;
  next: NextOrder;
  /** Goes back to the images that were ordered before. Missing when they can't be finished any more. */
  toOrdered?(): void;
  /** Shows at once what has become of the images. */
  follow(): Promise<void>;
}

/** What an order for the images would be, as they are planned now. */
export interface NextOrder {
  wanted: ImageSlot[];
  /** Those that are taken over from earlier orders, by the ids of the planned images. */
  made: ReadonlyMap<string, MadeImage>;
  /** Scenes or backgrounds were painted for the product before. Only the host knows which of them fit again. */
  hasPainted: boolean;
  channel?: Maker;
  /** Where the seller chooses the channel. */
  choice?: ReactNode;
}

/** `plans` are all by which the product's images were made. */
export function useNextOrder(editor: Editor, plans: ConnectorPlanView[] = []): NextOrder {
  const suite = suiteToMake(editor);
  const { channel, choice } = useChannel(editor, areAllDrawn(suite));
  const { images = [] } = suite;
  const wanted = areDesigned(suite) ? images.filter(image => !isWaiting(image)) : images;
  const hasPainted = plans.some(({ slots }) => slots.flatMap(partsOf).some(({ asset }) => asset));
  return { wanted, made: madeBefore(wanted, editor.job, plans, channel), hasPainted, channel, choice };
}

/** What the planned images can cost, and the click that has them made. */
export function PlannedBar({ editor, next, toOrdered, follow }: Props) {
  const { product, job, state, channels } = editor;
  const step = useStep(product);
  const isSimulated = useSimulation();
  const modelPrice = useModelPrice();
  const { wanted, made, hasPainted, channel, choice } = next;
  const suite = suiteToMake(editor);
  const isDrawn = areAllDrawn(suite);
  const [inDialog, openDialog] = useState(false);
  const priced = wanted.map(image => made.get(image.id) ?? withMethod(image, suite));
  const { paid } = paidRequests(priced);
  const painted = areOnlyPartsPainted(suite) ? partsText(priced) : '';
  const left = wanted.length - made.size;
  const isClosed = !state.editable && !state.work;
  // Others are only a wish. The next step is to go on with the listing.
  const areThere = imageOrder(job)?.state === 'completed';

  if (isOrderCurrent(state)) {
    const progress = imageProgress(job);
    if (!progress) return <SuiteBar text="图片已放进商品" />;
    if (!areMadeHere(job)) return <SuiteBar text={progress.text} />;
  }
  // The first texts of a product decide what its images say. Made before, they would be paid for in vain.
  if (!hasPlan(job))
    return (
      <SuiteBar text="先生成商品方案，再做图" hint="图片会用上方案里的卖点">
        {state.unsaved.image_draft && <RunButton run={() => saveDraft(product)}>保存规划</RunButton>}
      </SuiteBar>
    );
  if (lacksMethod(job))
    return (
      <SuiteBar text="有图片还没有画法" hint="先选好每张怎么画，再做图" isMissing>
        <ImageStep icon={<PictureOutlined />} disabled={isClosed} onClick={() => editor.open('images')}>
          选择图片
        </ImageStep>
      </SuiteBar>
    );
  if (channels.lack && !isDrawn)
    return (
      <>
        <SuiteBar text={channels.lack} hint="填写图片服务的密钥后，就能开始做图" isMissing>
          <ImageStep icon={<KeyOutlined />} disabled={isClosed} onClick={() => openDialog(true)}>
            添加渠道
          </ImageStep>
        </SuiteBar>
        <ImageChannelDialog
          open={inDialog}
          onClose={() => openDialog(false)}
          onSaved={() => readPayers(openSet(product))}
        />
      </>
    );

  const costs = isDrawn
    ? ['用商品照片绘制', `检查图片${modelPrice}`]
    : [
        painted && !isSimulated && !hasPainted && `付费 ${rangeText(paid)} 次`,
        painted && hasPainted && `画过的没有变化就沿用${isSimulated ? '' : `，最多付费 ${paid[1]} 次`}`,
        painted && isSimulated && NOTHING_PAID,
        areThere && '原来的图片已放进商品',
        made.size > 0 &&
          (left > 0 ? `其余 ${made.size} 张沿用${isSimulated ? '' : '，不再付费'}` : '只检查整套图片'),
        left > 0 && !isSimulated && channel?.price_note?.trim(),
        left > 0 && retriesText(painted ? '个' : '张'),
      ];
  const obstacle = obstacleTo(editor, channel);
  const StartButton = areThere ? ActionButton : ImageStep;
  return (
    <SuiteBar
      choice={choice}
      text={
        (wanted.length === 0 && '还没有能做的图片') ||
        (left === 0 && `${made.size} 张图片都已做好${isSimulated ? '' : '，不再付费'}`) ||
        (isDrawn && `在本机绘制 ${left} 张，不收费`) ||
        (painted &&
          `在本机绘制 ${left} 张，另外${hasPainted || isSimulated ? '由AI' : '付费'}画 ${painted}`) ||
        `制作 ${left} 张${costText(paid, isSimulated)}`
      }
      hint={step ? STEPS[step] : costs.filter(Boolean).join('；')}
    >
      {toOrdered && (
        <ActionButton icon={null} {...duringStep(step)} onClick={toOrdered}>
          按原规划做
        </ActionButton>
      )}
      {editedDraft(state) && !isHandedOver(job) && (
        <RunButton
          disabled={!state.unsaved.image_draft || step !== undefined}
          disabledReason={step ? STEPS[step] : '图片规划没有改动'}
          run={() => saveDraft(product)}
        >
          保存规划
        </RunButton>
      )}
      <SuiteMenu product={product} />
      <StartButton
        icon={<PictureOutlined />}
        loading={step !== undefined}
        disabled={obstacle !== ''}
        disabledReason={obstacle}
        onClick={() => channel && void startImages(product, channel).then(follow)}
      >
        {wanted.length > 0 && left === 0 ? '检查整套图片' : '开始做图'}
      </StartButton>
    </SuiteBar>
  );
}

/** Why the images can't be started now. Empty when they can. */
function obstacleTo(editor: Editor, channel: Maker | undefined): string {
  const { job, state, channels } = editor;
  const suite = suiteToMake(editor);
  const { images = [] } = suite;
  if (!state.editable && !state.work) return '商品已开始上架，不能再做图';
  if (images.every(isWaiting)) return '每张图片都缺资料，请先补齐';
  // Only designed images don't need each other.
  if (!areDesigned(suite) && images.some(isWaiting)) return '有图片缺资料，请先补齐';
  if (!channel) return channels.failure ? '没能读到图片渠道' : '请先选择图片渠道';
  // The seller has to say this before images are ordered.
  if (!isOrderCurrent(state) && !categoryNames(job.form).every(Boolean)) return '请先选择完整的三级类目';
  return state.work ? '正在处理，请稍候' : '';
}

/** Those on which the seller works, or those of the adopted plan. */
function suiteToMake({ job, state }: Editor): ReturnType<typeof plannedImages> {
  const draft = editedDraft(state);
  return draft?.images.length ? draft : plannedImages(job);
}

/** What an image costs depends on how it is made. */
function withMethod(image: ImageSlot, suite: ReturnType<typeof plannedImages>): PaidImage {
  const method = areDesigned(suite) ? undefined : drawingMethod(image);
  if (!method) return image;
  const parts = wantedParts(image);
  return {
    id: image.id,
    production: { method },
    scene_cards: parts.filter(({ card_id }) => card_id),
    detail_visual: parts.find(({ card_id }) => !card_id),
  };
}
