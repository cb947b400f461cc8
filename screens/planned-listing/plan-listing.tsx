/*
 * Puts the page of one adopted plan together from two sources that are read separately: the draft
 * in its editor and the job of the product. Each render derives hints, obstacle, steps and verdict
 * from them in this order, since the later ones take the earlier ones as input, and passes the
 * results to the cards. Actions are created once and read changing props through a ref. An effect
 * compares the revisions of draft and job and has the older side read again.
 */
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { CheckIssue } from '../../contract/readiness/index.ts';
import type { EditorState } from '../builder/draft-editor/index.ts';
import { Failures } from '../builder/failures.tsx';
import { focusBuilderField } from '../builder/focus-field.ts';
import { LostEditsNotice } from '../builder/lost-edits-notice.tsx';
import { REVIEWED_DRAFT } from '../builder/planned-listing.ts';
import { useDraftEditor } from '../builder/use-draft-editor.ts';
import { ask, ClosedReasonContext } from '../kit/actions/index.ts';
import { type LeaveGuardSlot, type Navigate, type PlanHandoff, useLeaveGuard } from '../kit/navigate.ts';
import { FailedNotice, FailedState, LoadingState } from '../kit/page/index.ts';
import { useSimulation } from '../kit/payer.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import type { OpenProduct, PlannedJob } from '../plan/open-product/index.ts';
import { textDifferences } from '../plan/plan-editor/changes-since-adoption.ts';
import { ChangedTexts, WaysOfChange } from './changed-texts.tsx';
import { hasOwnImages } from './images-step.ts';
import { MaterialsCard } from './materials-card.tsx';
import { createListingActions } from './prepare-and-publish.ts';
import { ALL_STORES, PricesAndStocksCard } from './prices-and-stocks-card.tsx';
import { VerdictBar } from './publish-bar.tsx';
import { awaitedStep } from './publish-bar-text.ts';
import { verdictOf } from './publishing-verdict.ts';
import { reviewStep } from './review-step.ts';
import { hintsOf, isDone, type ListingStep, listingSteps } from './steps-before-publishing.ts';
import { StepsCard } from './steps-card.tsx';
import { StoresAndDayCard } from './stores-and-day-card.tsx';
import { obstacleOf } from './unusable-plan.ts';
import { useAutomaticCheck } from './use-automatic-check.ts';
import '../builder/builder.css';
import './planned-listing.css';

interface Props {
  handoff: PlanHandoff;
  product: OpenProduct;
  job: PlannedJob;
  /** Why the product could not be read again. */
  readFailure: string;
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** The listing of an adopted plan: what is still to do for it, its stores, its prices, and its two final steps. */
export function PlanListing({ handoff, product, job, readFailure, navigate, leaveGuard }: Props) {
  const [editor, stored] = useDraftEditor(ask, job.builder_id);
  const { draft, stores, busy } = stored;
  const isSimulated = useSimulation();
  const latest = useRef({ handoff, isSimulated });
  // Without a dependency list this runs after each commit, before the browser paints, so a click
  // finds the values of the render that the seller sees.
  useLayoutEffect(() => {
    latest.current = { handoff, isSimulated };
  });
  // The initializer runs on the first render only, which keeps one set of actions, and with it one
  // `preparing` store, for as long as the page is mounted.
  const [actions] = useState(() =>
    createListingActions({
      editor,
      product,
      ask,
      navigate,
      // Passed as a function because the object is built once: a plain value would stay that of
      // the first render.
      handoff: () => latest.current.handoff,
      isSimulated: () => latest.current.isSimulated,
    }),
  );
  const { checkFailure, checkAgain } = useAutomaticCheck(editor, stored);
  const preparing = useSyncExternalStore(actions.preparing.subscribe, actions.preparing.state);
  const [store, showStore] = useState(ALL_STORES);
  // Undefined until the seller or `showField` opens the images. Up to then the card is open
  // exactly while the images step isn't done.
  const [showsImages, showImages] = useState<boolean>();

  useLeaveGuard(leaveGuard, editor.mayLeave);

  // From the page without a plan, this leads back.
  const isOpen = draft?.state === 'editing';
  useEffect(() => {
    writeStored(SELECTED_PLAN, product.id);
    // Once the draft has left 'editing', null takes the place of its id.
    writeStored(REVIEWED_DRAFT, isOpen ? (job.builder_id ?? null) : null);
  }, [product, job.builder_id, isOpen]);

  // Draft and product are read apart from each other. Whichever is older is read again.
  useEffect(() => {
    // Equal revisions end the exchange. While the editor is busy nothing is read, and the effect
    // runs again when `busy` changes.
    if (!draft || busy || draft.revision === job.revision) return;
    // With the draft at 4 and the job at 5 the editor catches up; with the draft at 6 and the job
    // at 5 the product is read.
    void (draft.revision < job.revision ? editor.followStored() : product.read());
  }, [editor, product, busy, draft?.revision, job.revision]);

  // This return has to stay below the hooks, which React needs in the same order on each render.
  // Everything after it can rely on a draft.
  if (!draft) return <NoDraft {...stored} read={() => editor.start(job.builder_id)} />;

  const isAwaited = awaitedStep({ ...stored, job, draft }) !== null;
  // What is being created must stay as it was checked. The page says how long that takes, and isn't busy otherwise.
  const state = isAwaited ? { ...stored, editable: false, busy: false } : stored;
  const { editable } = state;
  const hints = hintsOf(draft, state);
  // While the photos take the place of other images, the plan gets a new version.
  const obstacle = preparing.work ? null : obstacleOf(job, draft, handoff);
  const steps = listingSteps({ job, draft, stores, hints });
  const inDoubt = actions.isInDoubt(job, draft);
  // Takes `stored` and not `state`, since `state` hides that the editor is busy while a step is
  // awaited.
  const verdict = verdictOf({ ...stored, job, draft, obstacle, steps, checkFailure, preparing, inDoubt });
  // Texts are compared only when an obstacle stands. If they differ, the bar gets the ways of
  // change instead of the obstacle, and the steps stay visible.
  const differences = obstacle ? textDifferences(job, draft.form) : [];
  const isChanged = differences.length > 0;
  // The verdict above was made from the steps as they are. The rewritten ones are for the steps
  // card and its review step.
  const shownSteps = isChanged ? steps.map(withDifference) : steps;
  const isLocked = draft.state !== 'editing';
  const showField = (hint: CheckIssue) => {
    // The field may not exist yet: the table can be showing a single store, and the images can be
    // folded. Both changes have to be in the DOM before the focus is set below.
    flushSync(() => {
      showStore(ALL_STORES);
      if (hint.target === 'materials') showImages(true);
    });
    focusBuilderField(hint.target, hint);
  };
  return (
    <ClosedReasonContext value={closedReason(busy || isAwaited, isLocked)}>
      <div className="page builder handoff" inert={state.leaving}>
        <VerdictBar
          product={product}
          job={job}
          draft={draft}
          state={state}
          verdict={verdict}
          preparing={preparing}
          actions={actions}
          navigate={navigate}
          handoff={handoff}
          showField={showField}
          obstacle={isChanged ? null : obstacle}
          waysOfChange={
            isChanged && (
              <WaysOfChange
                differences={differences}
                job={job}
                editable={editable}
                navigate={navigate}
                apply={editor.applyWithUndo}
              />
            )
          }
          // Until the other steps are done, these lead on.
          checkAgain={checkFailure && !stored.saveFailure && steps.every(isDone) ? checkAgain : undefined}
        />
        <LostEditsNotice lostEdits={state.lostEdits} editable={editable} editor={editor} />
        <RegionErrorBoundary region="PlanListing.Target" resetKey={draft.id}>
          <StoresAndDayCard
            state={state}
            draft={draft}
            editor={editor}
            handoff={handoff}
            navigate={navigate}
            inWork={job.in_work === true}
          />
        </RegionErrorBoundary>
        {/* While the product is created, the cards below stay where they are. */}
        {(!isLocked || busy) && (!obstacle || isChanged) && (
          <StepsCard
            steps={[...shownSteps, reviewStep({ ...stored, draft, checkFailure }, hints, shownSteps)]}
          />
        )}
        <RegionErrorBoundary region="PlanListing.Offers" resetKey={draft.id}>
          <PricesAndStocksCard
            job={job}
            draft={draft}
            stores={stores}
            editable={editable}
            editor={editor}
            canUndo={state.canUndo}
            chosen={store}
            choose={showStore}
          />
        </RegionErrorBoundary>
        {/* Above the table, it would move the row that the seller is changing. */}
        {isChanged && <ChangedTexts differences={differences} job={job} />}
        {hasOwnImages(job) && (
          <RegionErrorBoundary region="PlanListing.Materials" resetKey={draft.id}>
            <MaterialsCard
              job={job}
              draft={draft}
              editable={editable}
              editor={editor}
              isOpen={showsImages ?? steps.some(({ key, state }) => key === 'images' && state !== 'done')}
              open={() => showImages(true)}
            />
          </RegionErrorBoundary>
        )}
        {readFailure && (
          <FailedNotice title="商品方案暂时没有更新" reason={readFailure} retry={product.read} />
        )}
        <Failures state={state} editor={editor} navigate={navigate} />
      </div>
    </ClosedReasonContext>
  );
}

/**
 * Reopens the content step even if it was done, and drops its `need` so that no older demand
 * stands beside the new text. Steps with another key pass through unchanged.
 */
function withDifference(step: ListingStep): ListingStep {
  return step.key === 'content' ? { ...step, state: 'open', text: '和方案不一致', need: undefined } : step;
}

/**
 * Being busy wins over being locked: during the creation both can hold, and then the page asks to
 * wait. If neither holds, the reason is empty.
 */
function closedReason(busy: boolean, isLocked: boolean): string {
  if (busy) return '正在处理，请稍候';
  return isLocked ? '已开始创建商品记录，资料不能再改' : '';
}

/**
 * Stands in for the page until there is a draft: a failure with a retry, or the loading text.
 */
function NoDraft({
  opening,
  error,
  read,
}: Pick<EditorState, 'opening' | 'error'> & { read(): Promise<void> }) {
  // `||` lets an empty failure fall through to the general error, and two empty ones mean that the
  // reading is still going on.
  const failure = opening?.failure || error;
  return (
    <div className="page builder">
      <section className="panel appears-late">
        {failure ? (
          <FailedState title="未能读取商品方案对应的上架资料" reason={failure} retry={read} />
        ) : (
          <LoadingState text="正在读取上架资料…" />
        )}
      </section>
    </div>
  );
}
