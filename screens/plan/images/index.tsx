import { PlusOutlined } from '@ant-design/icons';
import { useEffect, useRef, useState } from 'react';
import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { ConnectorPlanView } from '../../../contract/image-production.ts';
import { IMAGE_KINDS, type ImageSlot, isWaiting, KIND_NAMES } from '../../../contract/image-suite.ts';
import { hasMainPhoto, isMainPhoto, photosOf } from '../../../contract/product-photos.ts';
import { Card, EmptyState, FailedNotice, ReadContent } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { imageOrder, imageSource } from '../image-source.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { addPhotos, PHOTOS_PLACE } from '../photos/product-photos.ts';
import { distinctNames } from '../photos/sku-names.ts';
import { useProductPhotos } from '../photos/small-pictures.tsx';
import type { Editor } from '../plan-editor/editor.ts';
import type { SectionProps } from '../sections/section.ts';
import { UnreadChannels } from '../unread-channels.tsx';
import { EarlierImages } from './earlier-images.tsx';
import { editedDraft, SUITE_PLACE } from './edited-draft.ts';
import { FoldButton } from './fold-button.tsx';
import { ImageDrawer } from './image-drawer.tsx';
import { ProductionBar } from './making/bar.tsx';
import { ProductionDetails } from './making/details.tsx';
import { deriveImagePlanView, type ImagePlanView } from './making/image-plan-view.ts';
import { MadeImage, OneMoreTry } from './making/made-image.tsx';
import { frameOf, pictureState } from './making/picture-state.ts';
import { StoppedNotice } from './making/stopped-notice.tsx';
import { ListedImages, OwnImages } from './own-images.tsx';
import { PlannedBar } from './planned-bar.tsx';
import { lackOf, PlannedSuite, SuiteVersions } from './planning/index.tsx';
import { isOrderCurrent, type Production, useProduction } from './production.ts';
import { QualificationQuestion } from './qualification-question.tsx';
import { ImageStep } from './suite-bar.tsx';
import { Wall, type WallFrame } from './wall.tsx';
import './images.css';

type Props = SectionProps & { editor: Editor };

/** The images of a product's listing: its photos, those that the seller has added, or those that are planned and made. */
export function ImagesSection(props: Props) {
  return imageSource(props.editor.job) === 'made' ? <ImageSuite {...props} /> : <OwnImages {...props} />;
}

/** All images that are made for the listing, from their plan to the finished set. */
function ImageSuite(props: Props) {
  const { editor } = props;
  const { job, state } = editor;
  const production = useProduction(job);
  const { plans, failure, read } = production;
  const draft = editedDraft(state);
  const [chosen, choose] = useState<'ordered' | 'planned'>();
  // The product notes how far its images are, and the top of the page says so.
  const { state: progress } = production.plan ?? {};
  useEffect(() => {
    if (!progress) return;
    void editor.product.read();
    // It is told a moment after the plan has changed.
    const later = setTimeout(() => void editor.product.read(), 1000);
    return () => clearTimeout(later);
  }, [progress, editor.product]);
  if (imageOrder(job) && !plans)
    return (
      <Card title="商品图片">
        <ReadContent name="图片" content={plans} failure={failure} read={read}>
          {() => null}
        </ReadContent>
      </Card>
    );
  // As long as nobody has agreed to its costs, a plan says no more than the planned images.
  const plan = production.plan?.state === 'planned' ? undefined : production.plan;
  const images = draft?.images ?? [];
  if (!plan && images.length === 0) return <NoImages {...props} />;
  const view = plan && deriveImagePlanView(plan);
  const isCurrent = isOrderCurrent(state);
  // What was begun is paid for, so it can always be finished, whatever the seller has planned since.
  const canGoOn = imageOrder(job)?.state !== 'stale' && (plan?.state === 'paused' || plan?.state === 'ready');
  const usual = isOrderCurrent(state, { orGoesOn: true }) ? 'ordered' : 'planned';
  const isMade = plan?.state === 'working' || isCurrent || (canGoOn && (chosen ?? usual) === 'ordered');
  return (
    <>
      {plan && view ? (
        <SuiteInProduction {...props} {...{ plan, view, production, images }} />
      ) : (
        <SuiteInPlan {...props} draft={draft} />
      )}
      <ListedImages job={job} assets={job.assets} />
      {!plan && <EarlierImages plans={plans} />}
      {failure && <FailedNotice title="图片进度暂时没有更新" reason={failure} retry={read} />}
      {plan && view && isMade ? (
        <ProductionBar
          product={editor.product}
          {...{ plan, view }}
          toPlanned={isCurrent ? undefined : () => choose('planned')}
          follow={read}
        />
      ) : (
        <PlannedBar
          editor={editor}
          images={images}
          hasMade={plan !== undefined && plan.remaining < plan.total}
          toOrdered={canGoOn ? () => choose('ordered') : undefined}
          follow={read}
        />
      )}
    </>
  );
}

function SuiteInPlan({ editor, draft, ...props }: Props & { draft?: ImageDraft }) {
  const { job } = editor;
  const [chosen, choose] = useState<string>();
  const counts = IMAGE_KINDS.map(kind => {
    const { length } = draft?.images.filter(image => image.kind === kind) ?? [];
    return `${kind === 'sku' ? 'SKU' : KIND_NAMES[kind]} ${length}`;
  });
  return (
    <Card
      title="图片规划"
      note={`数量合同：${counts.join(' · ')} · 共 ${draft?.images.length} 张`}
      actions={<SuiteVersions product={props.product} />}
    >
      <Notices editor={editor} />
      <PlannedSuite {...props} {...{ job, chosen, choose }} />
    </Card>
  );
}

interface InProduction extends Props {
  plan: ConnectorPlanView;
  view: ImagePlanView;
  production: Production;
  /** As they are planned now. */
  images: readonly ImageSlot[];
}

/** The ordered images. Each one fills its frame as soon as it is there, and nothing moves. */
function SuiteInProduction({ editor, plan, view, production, images, ...props }: InProduction) {
  const { job, state } = editor;
  const { product, navigate } = props;
  const { plans = [], pictures } = production;
  const [chosen, choose] = useState<{ wall: 'planned' | 'made'; id?: string }>();
  const [opened, openPlan] = useState<boolean>();
  const isPlanOpen = opened ?? !isOrderCurrent(state);
  const [areDetailsOpen, openDetails] = useState(false);
  const { kind: lastClick = 'success' } = state.outcomes[SUITE_PLACE] ?? {};
  // Why the last click has failed is newer than why the images have stopped.
  const hasFailed = lastClick !== 'success';
  const on = (wall: 'planned' | 'made') => ({
    chosen: chosen?.wall === wall ? chosen.id : undefined,
    choose: (id?: string) => choose({ wall, id }),
  });
  const made = on('made');
  const slot = plan.slots.find(({ id }) => id === made.chosen);
  const photo = useProductPhotos(product, job)?.find(isMainPhoto)?.data_url;
  const skus = distinctNames(job.form.skus ?? []);
  const frames = plan.slots.map(slot => frameOf(plan, slot, { pictures, skus, photo }));
  const lacks = lacksText(images.filter(isWaiting), editedDraft(state));
  const { text, kind } = slot ? pictureState(plan, slot) : NOT_MADE;
  return (
    <Card
      title="图片生产与验收"
      note={
        <>
          模型 / 生产状态 <StatusTag kind={view.state.kind}>{view.state.text}</StatusTag>
          {plan.total}张<span>生产结果与验收</span>
          <span className="suite-result">{resultText(plan, view)}</span>
        </>
      }
      actions={
        <div className="fold-buttons">
          <FoldButton
            name="图片规划"
            note={lacks && <StatusTag kind="warning">{lacks}</StatusTag>}
            isOpen={isPlanOpen}
            open={openPlan}
          />
          <FoldButton name="制作明细" isOpen={areDetailsOpen} open={openDetails} />
        </div>
      }
    >
      <Notices editor={editor} />
      {!(plan.state === 'paused' && hasFailed) && (
        <StoppedNotice {...{ plan, view, navigate }} isOutdated={imageOrder(job)?.state === 'stale'} />
      )}
      {isPlanOpen && (
        <section className="suite-opened" aria-label="图片规划">
          <SuiteVersions product={product} />
          <PlannedSuite {...props} {...on('planned')} job={job} />
        </section>
      )}
      {areDetailsOpen && <ProductionDetails {...{ plan, view, plans, frames }} />}
      <Wall {...made} frames={frames} countOf={own => `${countMade(own)}/${own.length}`} />
      <ImageDrawer
        {...made}
        frames={frames}
        tag={<StatusTag kind={kind}>{text}</StatusTag>}
        footer={text === '未通过' && <OneMoreTry plan={plan} />}
      >
        {slot && <MadeImage {...{ product, plan, slot }} picture={pictures.get(slot.id)} />}
      </ImageDrawer>
    </Card>
  );
}

const NOT_MADE = { text: '待生成', kind: 'neutral' } as const;

/** What the planned images lack that weren't ordered for that reason. */
function lacksText(waiting: readonly ImageSlot[], draft?: ImageDraft): string {
  const { length } = waiting;
  if (length === 0 || !draft) return '';
  return waiting.every(image => lackOf(image, draft) === '缺照片')
    ? `${length} 个SKU缺照片`
    : `${length} 张待补齐`;
}

function countMade(frames: WallFrame[]): number {
  return frames.filter(({ isMade }) => isMade).length;
}

function resultText(
  { state, total, remaining }: ConnectorPlanView,
  { counts: { completed } }: ImagePlanView,
): string {
  const left = total - completed;
  if (state === 'manual_review' && left > 0) return `${completed}张已完成 · ${left}张待处理`;
  if (remaining > 0) return `${total - remaining}张已完成 · ${remaining}张待生成`;
  return left === 0 ? `${total}张已完成` : `${completed}张已通过 · ${left}张待检查`;
}

/** What the last click has come to, and what has to be settled before the next one. */
function Notices({ editor }: Pick<Props, 'editor'>) {
  const { state, channels } = editor;
  const outcome = state.outcomes[SUITE_PLACE];
  const line = useRef<HTMLDivElement>(null);
  // The button is always in sight, and the first line of the card isn't.
  useEffect(() => {
    if (outcome) line.current?.scrollIntoView({ block: 'nearest' });
  }, [outcome]);
  return (
    <>
      <div ref={line} hidden={!outcome}>
        <OutcomeLine outcome={outcome} />
      </div>
      <UnreadChannels channels={channels} />
      {!isOrderCurrent(state) && <QualificationQuestion editor={editor} />}
    </>
  );
}

/** No image can be planned without a main photo. */
function NoImages({ editor, product, navigate }: Props) {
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
    { operation: 'generate', image_system_version: 2 },
    { place: SUITE_PLACE },
  );
}
