/*
 * Shows an ordered image plan as one card: a wall with a frame per ordered image, a drawer for the
 * one that is opened, a notice when production has stopped, and two sections that fold out, for
 * the planned images and the production details. The planned wall and the made wall share a single
 * selection, so choosing an image on one clears it on the other. A request to change something
 * first makes sure that a plan exists which can be changed, then unfolds it, and only then selects
 * the image there. Steps that touch production end by calling `follow`, which is the `read` of
 * `production`.
 */
import { useState } from 'react';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { withParts } from '../../../../contract/images/painted-parts.ts';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import { isWaiting } from '../../../../contract/images/planned-image.ts';
import { isMainPhoto } from '../../../../contract/products/photos.ts';
import { Card } from '../../../kit/page/index.ts';
import { writePageState } from '../../../kit/page-state.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { imageOrder } from '../../image-source.ts';
import { distinctNames } from '../../photos/sku-names.ts';
import { useProductPhotos } from '../../photos/small-pictures.tsx';
import type { Editor } from '../../plan-editor/editor.ts';
import type { SectionProps } from '../../sections/section.ts';
import { DrawingProblems } from '../drawn/drawing-problems.tsx';
import {
  areChosenInEditor,
  editedDraft,
  isHandedOver,
  planImages,
  SUITE_PLACE,
} from '../edit-planned-images.ts';
import { FoldButton } from '../fold-button.tsx';
import { ImageDrawer } from '../image-drawer.tsx';
import { Notices } from '../notices.tsx';
import { isOrderCurrent } from '../order-still-fits.ts';
import { createVersion, foldsOf, lackOf, PlannedSuite, SuiteVersions } from '../planning/index.tsx';
import type { Production } from '../production.ts';
import type { NextOrder } from '../start-and-costs-bar.tsx';
import { Wall, type WallFrame } from '../wall.tsx';
import { ProductionDetails } from './details.tsx';
import { needsExtraTry, rejectedImages } from './images-to-redo.ts';
import { MadeImage, OneMoreTry } from './made-image.tsx';
import { settleCall } from './settle-unclear-charge.ts';
import type { ImagePlanView } from './status-of-all-images.ts';
import { frameOf, pictureState } from './status-of-one-image.ts';
import { StoppedNotice } from './stopped-notice.tsx';

export { ProductionBar } from './progress-and-costs-bar.tsx';
export { deriveImagePlanView } from './status-of-all-images.ts';

interface Props extends SectionProps {
  editor: Editor;
  plan: ConnectorPlanView;
  view: ImagePlanView;
  production: Production;
  /** What the next order takes over, by the ids of the planned images. */
  made: NextOrder['made'];
}

/** The ordered images. Each one fills its frame as soon as it is there, and nothing moves. */
export function SuiteInProduction({ editor, plan, view, production, made: takenOver, ...props }: Props) {
  const { job, state } = editor;
  const { product, navigate } = props;
  const { plans = [], pictures, read: follow } = production;
  // One selection for both walls. It remembers which wall it belongs to, because both are shown in
  // this card and each has its own opened image.
  const [chosen, choose] = useState<{ wall: 'planned' | 'made'; id?: string }>();
  const [opened, openPlan] = useState<boolean>();
  const isChosen = areChosenInEditor(job);
  // Until the seller folds the plan themselves, `opened` is undefined and the plan unfolds as soon
  // as the order no longer matches it. After the first click their choice wins, also when it is
  // false. Images chosen in the editor have no plan to unfold here.
  const isPlanOpen = !isChosen && (opened ?? !isOrderCurrent(state));
  const [areDetailsOpen, openDetails] = useState(false);
  // A place without an outcome counts as a success, so a first visit doesn't look like a failed
  // click.
  const { kind: lastClick = 'success' } = state.outcomes[SUITE_PLACE] ?? {};
  // Why the last click has failed is newer than why the images have stopped.
  const hasFailed = lastClick !== 'success';
  // Gives a wall its share of the selection. The other wall gets undefined even when an id is set,
  // and `choose` without an id closes what is open.
  const on = (wall: 'planned' | 'made') => ({
    chosen: chosen?.wall === wall ? chosen.id : undefined,
    choose: (id?: string) => choose({ wall, id }),
  });
  const made = on('made');
  // Parts are searched too, because an id that is opened here may belong to a part that has no
  // frame on the wall.
  const slot = withParts(plan.slots).find(({ id }) => id === made.chosen);
  const photo = useProductPhotos(product, job)?.find(isMainPhoto)?.data_url;
  const skus = distinctNames(job.form.skus ?? []);
  // Reads the reasons the seller has typed but not yet ordered, so a frame changes as soon as its
  // image is marked for another try.
  const rejected = new Set(rejectedImages(plan, state.unsaved).map(({ id }) => id));
  const frames = plan.slots.map(slot => frameOf(plan, slot, { pictures, skus, photo, rejected }));
  const lacks = lacksText(editedDraft(state));
  const isOutdated = imageOrder(job)?.state === 'stale';
  const planned = editedDraft(state)?.images ?? [];
  // Used as the key of PlannedSuite. Raising it mounts that section anew, even when it is unfolded
  // already.
  const [timesAsked, askAgain] = useState(0);
  /** A product of a local program may have no plan to change yet, and one that was handed over needs a new version. */
  const openForChanges = async () => {
    // The two cases exclude each other: planning makes the first draft, a new version replaces one
    // that was handed over, and a draft that is still open needs neither. The plan unfolds only
    // after the awaited step has succeeded.
    if (planned.length === 0) await planImages(product);
    else if (isHandedOver(job)) await createVersion(product);
    openPlan(true);
  };
  // Selecting on the planned wall also closes the drawer of the made wall, since they share the
  // selection. It has to wait for the plan, as the image may not be there before.
  const change = (image: string) =>
    isChosen
      ? editor.open('images')
      : void openForChanges().then(() => choose({ wall: 'planned', id: image }));
  const changePhotos = () => {
    if (isChosen) return void navigate('plan-basic');
    // Written before the key changes, so that the section that is mounted anew finds the value
    // stored already.
    writePageState(foldsOf(job), ['photos']);
    // The plan may be open already.
    askAgain(timesAsked + 1);
    void openForChanges();
  };
  // With nothing planned, every image can be changed, because the plan is made on the way.
  // Otherwise the image must still be in the draft. One that was removed from it gets no button
  // for changes.
  const canChange = ({ plan_image_id }: ConnectorSlotView) =>
    planned.length === 0 || planned.some(({ id }) => id === plan_image_id);
  // The drawer is rendered with its tag even while no image is open, so there has to be a text for
  // that case.
  const { text, kind } = slot ? pictureState(plan, slot, rejected.has(slot.id)) : NOT_MADE;
  // At most one explanation of a stop is shown. A current plan in `needs_review` without `v2` gets
  // the drawing problems, and nothing if the order no longer fits. The other states go to
  // StoppedNotice, except a pause after a failed click, where Notices has the newer message.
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
          {!isChosen && (
            <FoldButton
              name="图片规划"
              note={lacks && <StatusTag kind="warning">{lacks}</StatusTag>}
              isOpen={isPlanOpen}
              open={openPlan}
            />
          )}
          <FoldButton name="制作明细" isOpen={areDetailsOpen} open={openDetails} />
        </div>
      }
    >
      <Notices editor={editor} />
      {plan.state === 'needs_review' && !plan.v2 && !isOutdated
        ? isOrderCurrent(state) && (
            <DrawingProblems editor={editor} plan={plan} change={change} changePhotos={changePhotos} />
          )
        : !(plan.state === 'paused' && hasFailed) && (
            <StoppedNotice
              plan={plan}
              view={view}
              navigate={navigate}
              isOutdated={isOutdated}
              open={made.choose}
              reviewSet={() => settleCall(product, plan, 'review_again').then(follow)}
            />
          )}
      {isPlanOpen && (
        <section className="suite-opened" aria-label="图片规划">
          <SuiteVersions product={product} />
          <PlannedSuite key={timesAsked} {...props} {...on('planned')} job={job} made={takenOver} />
        </section>
      )}
      {areDetailsOpen && <ProductionDetails plan={plan} view={view} plans={plans} frames={frames} />}
      <Wall {...made} frames={frames} countOf={own => `${countMade(own)}/${own.length}`} />
      <ImageDrawer
        {...made}
        frames={frames}
        tag={<StatusTag kind={kind}>{text}</StatusTag>}
        footer={
          slot &&
          needsExtraTry(plan, slot) && (
            <OneMoreTry product={product} plan={plan} slot={slot} follow={follow} />
          )
        }
      >
        {slot && (
          <MadeImage
            product={product}
            plan={plan}
            slot={slot}
            follow={follow}
            picture={pictures.get(slot.id)}
            change={canChange(slot) ? () => change(slot.plan_image_id) : undefined}
          />
        )}
      </ImageDrawer>
    </Card>
  );
}

const NOT_MADE = { text: '待生成', kind: 'neutral' } as const;

/** What the planned images lack that weren't ordered for that reason. */
function lacksText(draft?: ImageDraft): string {
  const waiting = draft?.images.filter(isWaiting) ?? [];
  const { length } = waiting;
  if (!draft || length === 0) return '';
  // A single image with another lack changes the text for all. Three waiting images that all lack
  // photos give "3 个SKU缺照片". If one of them lacks something else, it is "另有 3 张缺资料，没有做".
  return waiting.every(image => lackOf(image, draft) === '缺照片')
    ? `${length} 个SKU缺照片`
    : `另有 ${length} 张缺资料，没有做`;
}

function countMade(frames: WallFrame[]): number {
  return frames.filter(({ isMade }) => isMade).length;
}

/**
 * `remaining` counts images still to be made, while `completed` counts those that are through.
 * With 6 in total, 2 remaining and 3 completed, the text says 4 done and 2 to make. With none
 * remaining and 5 completed, it says 5 passed and 1 to check.
 */
function resultText(
  { state, total, remaining }: ConnectorPlanView,
  { counts: { completed } }: ImagePlanView,
): string {
  const left = total - completed;
  // Has to come first: in this state the images that are left wait for the seller, even if some of
  // them aren't made yet.
  if (state === 'manual_review' && left > 0) return `${completed}张已完成 · ${left}张待处理`;
  if (remaining > 0) return `${total - remaining}张已完成 · ${remaining}张待生成`;
  return left === 0 ? `${total}张已完成` : `${completed}张已通过 · ${left}张待检查`;
}
