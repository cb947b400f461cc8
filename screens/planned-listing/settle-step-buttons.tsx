/*
 * Turns the ways out of a step into buttons. A way is either an action that runs here on the
 * draft, or a link to a page of the plan where the seller settles it. A hint about a field comes
 * before them and leads to that field.
 */
import type { PlanPage } from '../../contract/pages.ts';
import type { CheckIssue } from '../../contract/readiness/index.ts';
import type { EditorState } from '../builder/draft-editor/index.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { StoreAnswer } from './confirm-store-requirements.tsx';
import { ACTIONS, type ListingActions, type StepAction } from './prepare-and-publish.ts';
import type { ListingStep, WayOut } from './steps-before-publishing.ts';

interface Props {
  step: ListingStep;
  state: EditorState;
  actions: ListingActions;
  navigate: Navigate;
  /** Leads to the field that a hint is about. */
  showField(hint: CheckIssue): void;
}

/**
 * The type asks for an entry for each way that isn't an action, so a new way without a button here
 * doesn't compile.
 */
const PLAN_BUTTONS: Record<Exclude<WayOut, StepAction>, [label: string, page: PlanPage]> = {
  'plan-basic': ['去补资料', 'plan-basic'],
  'plan-copy': ['去改标题', 'plan-copy'],
  'plan-images': ['查看图片', 'plan-images'],
  make: ['去做图', 'plan-images'],
  photos: ['去选照片', 'plan-basic'],
  adopt: ['重新采用', 'plan-check'],
};

/** The buttons that settle a step. The first one is the usual way. */
export function WaysOut({ step, state, actions, navigate, showField }: Props) {
  const [hint] = step.hints ?? [];
  // Only the first button of an open step stands out. With a hint, that is the hint's button, so
  // the ways count from 1 and all stay normal.
  const role = (index: number) => (step.state === 'open' && index === 0 ? 'functional' : 'normal');
  const ways = step.ways?.map((way, index) => {
    const button = { size: 'small', icon: null, uiRole: role(hint ? index + 1 : index) } as const;
    if (!isAction(way)) {
      const [label, page] = PLAN_BUTTONS[way];
      return (
        <ActionButton key={way} {...button} onClick={() => void navigate(page)}>
          {label}
        </ActionButton>
      );
    }
    // This is an action too, but it needs the seller's answer first, so it has its own component
    // instead of a plain button.
    if (way === 'answer') return <StoreAnswer key={way} state={state} answer={actions.answer} />;
    return (
      <RunButton key={way} {...button} disabled={!state.editable} run={actions[way]}>
        {ACTIONS[way]}
      </RunButton>
    );
  });
  return (
    <>
      {hint && (
        <ActionButton size="small" icon={null} uiRole={role(0)} onClick={() => showField(hint)}>
          {step.key === 'images' ? '去添加' : '去填写'}
        </ActionButton>
      )}
      {ways}
    </>
  );
}

/**
 * The keys of ACTIONS decide at run time. A way that is missing there is looked up among the plan
 * buttons.
 */
function isAction(way: WayOut): way is StepAction {
  return way in ACTIONS;
}
