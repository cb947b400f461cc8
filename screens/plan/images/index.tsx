/*
 * Decides what a product's page shows for its images. The one-click block comes first, and below
 * it stands either the made suite or the seller's own images, as `imageSource` says of the job.
 * The suite brings two sources together: the plans that `useProduction` reads and the draft with
 * its unsaved edits. A plan in production wins over the draft, and with neither the page offers to
 * begin. The bar at the bottom follows the same choice, and gets `read` as `follow`, so that the
 * plans can be read again after a step.
 */
import { useEffect, useState } from 'react';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import { plannedImages } from '../../../contract/images/plan-draft.ts';
import { IMAGE_KINDS, KIND_NAMES } from '../../../contract/images/planned-image.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { Card, FailedNotice, ReadContent } from '../../kit/page/index.ts';
import { imageProgress } from '../image-progress.ts';
import { imageOrder, imageSource } from '../image-source.ts';
import type { Editor } from '../plan-editor/editor.ts';
import type { SectionProps } from '../sections/section.ts';
import { AcceptanceLine } from './drawn/acceptance-line.tsx';
import { AiLabels } from './drawn/ai-labels.tsx';
import { EarlierImages } from './earlier-images.tsx';
import { areChosenInEditor, editedDraft, SUITE_PLACE } from './edit-planned-images.ts';
import { FoldedImages } from './folded-images.tsx';
import { deriveImagePlanView, ProductionBar, SuiteInProduction } from './making/index.tsx';
import { NoImages } from './no-images.tsx';
import { Notices } from './notices.tsx';
import { OneClickImages } from './oneclick/index.tsx';
import { openSet, useOfSet } from './oneclick/open-sets.ts';
import { isOneclickOpen } from './oneclick/set-phases.ts';
import { isOrderCurrent } from './order-still-fits.ts';
import { ListedImages, OwnImages } from './own-images.tsx';
import { PlannedSuite, SuiteVersions } from './planning/index.tsx';
import { useProduction } from './production.ts';
import { type NextOrder, PlannedBar, useNextOrder } from './start-and-costs-bar.tsx';
import { pausePlan } from './stop-images.ts';
import './images.css';

type Props = SectionProps & { editor: Editor };

/** The images of a product's listing: its photos, those that the seller has added, or those that are planned and made. */
export function ImagesSection(props: Props) {
  // Both branches below get the same flag, so the suite and the own images fold alike when the
  // one-click set opens.
  const isFolded = useOfSet(props.product, isOneclickOpen);
  return (
    <>
      <OneClickImages editor={props.editor} />
      {imageSource(props.editor.job) === 'made' ? (
        <ImageSuite {...props} isFolded={isFolded} />
      ) : (
        <OwnImages {...props} isFolded={isFolded} />
      )}
    </>
  );
}

/** All images that are made for the listing, from their plan to the finished set. */
function ImageSuite({ isFolded, ...props }: Props & { isFolded: boolean }) {
  const { editor } = props;
  const { job, state } = editor;
  const production = useProduction(job);
  const { plans, failure, read } = production;
  // This is the saved draft with the unsaved edits laid over it, so counts and cards follow what
  // the seller has just changed.
  const draft = editedDraft(state);
  const next = useNextOrder(editor, plans);
  // Stays undefined until the seller switches between the two bars. Until then `usual` below
  // decides, so the default can still change with the order.
  const [chosen, choose] = useState<'ordered' | 'planned'>();
  // The product notes how far its images are, and the top of the page says so.
  const { state: progress } = production.plan ?? {};
  // Runs when the plan's state changes, not with each reading of the plans, because only the state
  // and the product are dependencies.
  useEffect(() => {
    if (!progress) return;
    // An acceptance whose answer was lost has worked after all.
    if (progress === 'accepted') editor.product.tell(SUITE_PLACE, null);
    void editor.product.read();
    // It is told a moment after the plan has changed.
    const later = setTimeout(() => void editor.product.read(), 1000);
    // Drops the second reading when the state changes again within the second, or when the section
    // goes away. After a change at 0 ms and another at 400 ms, only the reading at 1400 ms is left
    // of the two delayed ones.
    return () => clearTimeout(later);
  }, [progress, editor.product]);
  // The returns from here on have to stay below all hooks, which must run in the same order on
  // each render. Folding therefore doesn't stop the effect above, and a working plan can still be
  // paused from the folded card.
  if (isFolded)
    return (
      <FoldedImages
        product={editor.product}
        title="图片规划"
        progress={imageProgress(job)}
        note={draft?.images.length ? countsOf(draft) : undefined}
        pause={
          production.plan?.state === 'working'
            ? () => pausePlan(editor.product, production.plan?.id ?? '').then(read)
            : undefined
        }
      />
    );
  // An order exists but its plans haven't been read. Without this stop, `plan` would be undefined
  // below and ordered images would pass for merely planned ones.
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
  const isCurrent = isOrderCurrent(state);
  // A draft with an empty list of images counts as no draft. Past this block there is a plan or a
  // draft with at least one image.
  if (!plan && !draft?.images.length) {
    // The bar for ordering shows here without a draft only if the order is current, or the facts
    // are adopted and the images were chosen in the editor. The job must also name at least one
    // planned image.
    const canBegin = isCurrent || (editor.facts.isAdopted && areChosenInEditor(job));
    const areOrdered = canBegin && Boolean(plannedImages(job).images?.length);
    return (
      <>
        <NoImages {...props} areOrdered={areOrdered} />
        {areOrdered && <PlannedBar editor={editor} next={next} follow={read} />}
      </>
    );
  }
  const view = plan && deriveImagePlanView(plan);
  // Files that the plan already shows are left out of the list of other images. Slots without a
  // picture add only undefined, which matches no hash, and without a plan the set is empty, so the
  // list gets all assets of the job.
  const onWall = new Set(plan?.slots.map(({ asset }) => asset?.sha256));
  // What was begun is paid for, so it can always be finished, whatever the seller has planned since.
  const canGoOn = imageOrder(job)?.state !== 'stale' && (plan?.state === 'paused' || plan?.state === 'ready');
  const usual = isOrderCurrent(state, { orGoesOn: true }) ? 'ordered' : 'planned';
  // A working plan or a current order keeps the production bar, whatever was chosen. Otherwise the
  // choice counts only while the plan can go on: for a paused plan with `usual` at 'ordered',
  // choosing 'planned' makes this false and brings the planned bar, whose `toOrdered` leads back.
  const isMade = plan?.state === 'working' || isCurrent || (canGoOn && (chosen ?? usual) === 'ordered');
  return (
    <>
      {plan && view ? (
        <SuiteInProduction {...props} plan={plan} view={view} production={production} made={next.made} />
      ) : (
        draft && <SuiteInPlan {...props} draft={draft} made={next.made} />
      )}
      {plan && <AiLabels product={editor.product} job={job} plan={plan} follow={read} />}
      {plan?.state === 'ready' && !plan.v2 && isMade && (
        <AcceptanceLine product={editor.product} plan={plan} />
      )}
      <ListedImages job={job} assets={job.assets.filter(({ sha256 }) => !onWall.has(sha256))} />
      {!plan && <EarlierImages plans={plans} />}
      {failure && <FailedNotice title="图片进度暂时没有更新" reason={failure} retry={read} />}
      {plan && view && isMade ? (
        <ProductionBar
          product={editor.product}
          plan={plan}
          view={view}
          toPlanned={isCurrent ? undefined : () => choose('planned')}
          follow={read}
        />
      ) : (
        <PlannedBar
          editor={editor}
          next={next}
          toOrdered={canGoOn ? () => choose('ordered') : undefined}
          follow={read}
        />
      )}
    </>
  );
}

/**
 * The planned images before production, with the button that folds them by opening the one-click
 * set.
 */
function SuiteInPlan({
  editor,
  draft,
  made,
  ...props
}: Props & { draft: ImageDraft } & Pick<NextOrder, 'made'>) {
  const { job } = editor;
  // Lives only as long as this card. Folding makes `ImageSuite` return another card, so the choice
  // is gone after unfolding.
  const [chosen, choose] = useState<string>();
  return (
    <Card
      className="foldable"
      title="图片规划"
      note={countsOf(draft)}
      actions={
        <>
          <SuiteVersions product={props.product} />
          <ActionButton
            type="text"
            icon={null}
            data-next-place="oneclick"
            onClick={() => openSet(props.product).open('oneclick')}
          >
            收起
          </ActionButton>
        </>
      }
    >
      <Notices editor={editor} />
      <PlannedSuite {...props} job={job} made={made} chosen={chosen} choose={choose} />
    </Card>
  );
}

/**
 * Kinds without images are still listed, with 0. Eight images, three of them for SKUs, give "SKU
 * 3" among the kinds and "共 8 张" at the end.
 */
function countsOf({ images }: ImageDraft): string {
  const counts = IMAGE_KINDS.map(kind => {
    const { length } = images.filter(image => image.kind === kind);
    return `${kind === 'sku' ? 'SKU' : KIND_NAMES[kind]} ${length}`;
  });
  return [...counts, `共 ${images.length} 张`].join(' · ');
}
