/*
 * Draws the bar that names the product, offers the prepare, keep and publish buttons, and says how
 * far the listing is. The verdict is worked out elsewhere and passed in; it decides the text and
 * which buttons work, and the bar adds only whether something is busy or being typed. Preparation
 * can start from a click, or through useGoOn once the step it waited for is settled. The line
 * below the buttons shows one button from wayOn or the buttons of the current step, not both.
 */
import { CheckOutlined, SaveOutlined, SendOutlined } from '@ant-design/icons';
import { type ReactNode, useRef } from 'react';
import type { Draft } from '../../contract/listings/drafts.ts';
import type { CheckIssue } from '../../contract/readiness/index.ts';
import { BuilderAssetThumb } from '../builder/asset-thumb.tsx';
import { SEE_TASKS } from '../builder/create-and-start.ts';
import { type EditorState, KEEP_AS_TASK, PUBLISH } from '../builder/draft-editor/index.ts';
import { ActionButton, focusPart, RunButton, useFocusReturn } from '../kit/actions/index.ts';
import type { Navigate, PlanHandoff } from '../kit/navigate.ts';
import { shortTime } from '../kit/short-time.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { useIsTyping } from '../kit/unsaved-texts.ts';
import type { OpenProduct, PlannedJob } from '../plan/open-product/index.ts';
import { ProductPhoto, useProductPhotos } from '../plan/photos/small-pictures.tsx';
import { useGoOn } from './prepare-after-typing.ts';
import { ACTIONS, type ListingActions, type Preparing, pricesOf } from './prepare-and-publish.ts';
import { isWithStores, type Verdict } from './publishing-verdict.ts';
import { WaysOut } from './settle-step-buttons.tsx';
import type { Obstacle } from './unusable-plan.ts';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  draft: Draft;
  state: EditorState;
  verdict: Verdict;
  preparing: Preparing;
  obstacle: Obstacle | null;
  handoff: PlanHandoff;
  actions: ListingActions;
  navigate: Navigate;
  /** Leads to the field that a hint is about. */
  showField(hint: CheckIssue): void;
  /** What the seller can do when the listing isn't as the plan says. */
  waysOfChange: ReactNode;
  /** Only when the automatic check has failed. */
  checkAgain?(): void;
}

/** Which product it is, how far it is, and what the seller does next. It stays in sight while the page scrolls. */
export function VerdictBar({ product, job, draft, state, verdict, preparing, actions, ...props }: Props) {
  const { busy } = state;
  const image = draft.assets.find(({ category }) => category === 'main');
  const { canPrepare, canKeep, canPublish } = verdict;
  // Undefined and false mean different things here. Undefined says that nothing is left to
  // prepare, so the prepare button gives way and publish becomes the primary one. False says that
  // a step is still open but can't be run now, so the prepare button stays in sight, disabled.
  const isPrepared = canPrepare === undefined;
  const isTyping = useIsTyping();
  const bar = useRef<HTMLElement>(null);
  const focused = useFocusReturn(!isPrepared);
  // The verdict rests on the job and the last check, so both must belong to the draft as it is
  // now. With the draft at revision 5 and the job read at 4, nothing may start by itself yet.
  const isKnown = state.saved && state.checkCurrent && job.revision === draft.revision;
  // The seller agreed to certain prices when they asked for the preparation. If the prices differ
  // now, it must not go on without a new click. The text of the verdict promises to continue under
  // this same comparison, so the two have to change together.
  const goesOn = preparing.waitsWith === pricesOf(draft.form);
  // The verdict carries a step only when the listing is still being prepared. While an answer is
  // awaited, a step is running, the plan has changed or the record was asked for, the step is
  // undefined and this stays false.
  useGoOn(verdict.step?.state === 'next' && state.editable && isKnown && goesOn, actions.prepare);
  return (
    <section ref={bar} className="panel verdict-bar" aria-label="上架商品">
      <div className="verdict-product">
        {image ? (
          <BuilderAssetThumb id={draft.id} asset={image} size={48} />
        ) : (
          <MainPhoto product={product} job={job} />
        )}
        <h2 title={draft.form.title}>{draft.form.title || '商品标题待填写'}</h2>
      </div>
      <div className="controls-end">
        {/* Its place stays, so that no other button slides under the pointer. */}
        <span className="verdict-prepare" data-done={isPrepared}>
          <RunButton
            // A hidden button would leave its tip behind, until the pointer moves.
            key={String(isPrepared)}
            type="primary"
            uiRole="primary"
            icon={<CheckOutlined />}
            // What is being typed may be what is missing.
            disabled={busy || isPrepared || !(canPrepare || isTyping)}
            disabledReason={busy ? undefined : verdict.text}
            run={() => {
              // Once nothing is left to prepare, the changed key mounts a new button, and the one
              // that had the focus is gone. This sends the focus to the bar instead, and has to be
              // set before the preparation starts.
              focused.current = () => {
                focusPart(bar.current);
                return null;
              };
              return actions.prepare();
            }}
          >
            {ACTIONS.prepare}
          </RunButton>
        </span>
        <RunButton
          icon={<SaveOutlined />}
          disabled={busy || !canKeep}
          disabledReason={busy ? undefined : verdict.text}
          run={() => actions.keep(canPublish)}
        >
          {KEEP_AS_TASK}
        </RunButton>
        <RunButton
          type={isPrepared ? 'primary' : 'default'}
          uiRole={isPrepared ? 'primary' : 'normal'}
          icon={<SendOutlined />}
          disabled={busy || !canPublish}
          disabledReason={busy ? undefined : verdict.text}
          run={actions.publish}
        >
          {PUBLISH}
        </RunButton>
      </div>
      <Standing {...props} job={job} draft={draft} state={state} verdict={verdict} actions={actions} />
    </section>
  );
}

/** Shown until the listing has images of its own. */
function MainPhoto({ product, job }: Pick<Props, 'product' | 'job'>) {
  const photos = useProductPhotos(product, job);
  // The primary photo comes first, otherwise the first one there is. Until the photos are loaded,
  // or when there are none, the picture gets undefined.
  return (
    <ProductPhoto photo={photos?.find(({ role }) => role === 'product_primary') ?? photos?.[0]} size={48} />
  );
}

function Version({ job, handoff }: Pick<Props, 'job' | 'handoff'>) {
  const { adopted_version: version } = job.preparation.operation_plan ?? {};
  // The page was opened with one frozen version, while the plan may have adopted another since.
  // Only when both ids agree do the revision and time describe what is shown; with no adopted
  // version, the text also says that it is no longer current.
  const isShown = version?.id === handoff.frozen_version_id;
  return (
    <p className="hint" title={`冻结版本：${handoff.frozen_version_id}`}>
      冻结版本：
      {isShown ? `第 ${version.revision} 版 · ${shortTime(version.adopted_at)} 采用` : '已不是当前方案'}
    </p>
  );
}

type StandingProps = Omit<Props, 'product' | 'preparing'>;

/** What the page says about the listing, with the button that leads on. */
function Standing({ verdict, waysOfChange, ...props }: StandingProps) {
  // A way on takes the place of the step's own buttons, so that the line offers one direction at a
  // time.
  const way = wayOn(props);
  const { tag, tone, text, step } = verdict;
  return (
    <div className="verdict-standing">
      <StatusTag kind={tone}>{tag}</StatusTag>
      <span role="status">{text}</span>
      {step && !way && <WaysOut {...props} step={step} />}
      {way && (
        <ActionButton size="small" icon={null} uiRole="functional" onClick={() => void way.go()}>
          {way.label}
        </ActionButton>
      )}
      {waysOfChange}
      <Version {...props} />
    </div>
  );
}

/** Null when a final button or one of the steps leads on. */
function wayOn({
  job,
  draft,
  obstacle,
  handoff,
  actions,
  navigate,
  checkAgain,
}: Omit<StandingProps, 'verdict' | 'state' | 'showField' | 'waysOfChange'>) {
  const { id } = job.preparation.operation_plan?.adopted_version ?? {};
  // The order matters and follows that of the verdict: once the listing is with the stores, a
  // changed plan no longer counts, and only the tasks lead on.
  if (isWithStores({ job, draft })) return { label: SEE_TASKS, go: actions.openTasks };
  // Only the version is replaced; the rest of the handoff is kept. Without an adopted version
  // there is nothing to switch to, and the obstacle leads to the product plan below.
  if (obstacle?.way === 'newer' && id)
    return { label: '按新方案继续', go: () => navigate('builder', { ...handoff, frozen_version_id: id }) };
  if (obstacle) return { label: '去商品方案', go: () => navigate('plan-check') };
  return checkAgain ? { label: '重新检查', go: checkAgain } : null;
}
