/*
 * Renders the listing steps as a numbered card, with a state tag, the texts and the buttons that
 * settle each step. The steps arrive ready-made, and the card only picks the one whose first
 * button stands out. A step's ways lead either to a section of the plan through navigate or to an
 * action that runs here, and isAction tells the two apart. The editor's last message is shown
 * beside the step whose action it reports on.
 */
import type { PlanPage } from '../../contract/pages.ts';
import type { CheckIssue } from '../../contract/readiness/index.ts';
import type { EditorState } from '../builder/draft-editor/index.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card } from '../kit/page/index.ts';
import { StatusTag, type Tone } from '../kit/tones.tsx';
import { ACTIONS, type ListingActions, type StepAction } from './listing-actions.ts';
import type { ListingStep, WayOut } from './steps.ts';
import { StoreAnswer } from './store-answer.tsx';

interface Props {
  steps: ListingStep[];
  state: EditorState;
  actions: ListingActions;
  navigate: Navigate;
  /** Leads to the field that a hint is about. */
  showField(hint: CheckIssue): void;
}

const STATES: Record<ListingStep['state'], [tag: string, tone: Tone]> = {
  done: ['已完成', 'success'],
  open: ['待处理', 'warning'],
  working: ['进行中', 'info'],
  later: ['未开始', 'neutral'],
  warned: ['有预警', 'warning'],
};

/**
 * Exclude makes the compiler ask for an entry here when WayOut gains a way that isn't a
 * StepAction. Two ways may share a page: 'photos' opens 'plan-basic' too.
 */
const PLAN_BUTTONS: Record<Exclude<WayOut, StepAction>, [label: string, page: PlanPage]> = {
  'plan-basic': ['去补资料', 'plan-basic'],
  'plan-copy': ['去改标题', 'plan-copy'],
  'plan-images': ['查看图片', 'plan-images'],
  photos: ['去选照片', 'plan-basic'],
  adopt: ['重新采用', 'plan-check'],
};

/** What is left to do before the listing can be published. Each step keeps its place. */
export function StepsCard({ steps, ...props }: Props) {
  // Warned steps count as finished because warnings don't stop the publication: done, done, open,
  // later and warned give 3/5.
  const done = steps.filter(({ state }) => state === 'done' || state === 'warned').length;
  // An open step with neither hints nor ways has no button to stress, so the search passes over
  // it.
  const next = steps.find(({ state, ways, hints }) => state === 'open' && (hints ?? ways));
  return (
    <Card title="发布前的准备" note={`${done}/${steps.length}`} className="listing-steps">
      <ol>
        {steps.map(step => (
          <li key={step.key} data-state={step.state}>
            <strong>{step.name}</strong>
            <StatusTag kind={STATES[step.state][1]}>{STATES[step.state][0]}</StatusTag>
            <div className="listing-step-text">
              <span>{step.text}</span>
              {step.lines?.map(line => (
                <span key={line}>{line}</span>
              ))}
              <Outcome step={step} {...props} />
            </div>
            <div className="controls-end">
              <StepButtons step={step} isNext={step === next} {...props} />
            </div>
          </li>
        ))}
      </ol>
    </Card>
  );
}

type StepProps = Omit<Props, 'steps'> & { step: ListingStep };

/** Why an action of this step has failed. What it has done is in the step's own text. */
function Outcome({ step, state: { draft, message } }: StepProps) {
  const isOwn = step.ways?.some(way => isAction(way) && message?.label === ACTIONS[way]);
  // A message about another draft is dropped, so a late answer can't appear under the product
  // shown now.
  if (!isOwn || message?.id !== draft?.id || message?.kind === 'success') return null;
  return (
    <span className="listing-step-outcome" data-kind={message?.kind} role="status">
      {message?.text}
    </span>
  );
}

function StepButtons({ step, isNext, state, actions, navigate, showField }: StepProps & { isNext: boolean }) {
  const [hint] = step.hints ?? [];
  const role = (index: number) => (isNext && index === 0 ? 'functional' : 'normal');
  // A hint takes precedence over the ways, and only the first one gets a button, however many
  // fields are missing.
  if (hint)
    return (
      <ActionButton size="small" icon={null} uiRole={role(0)} onClick={() => showField(hint)}>
        {step.key === 'images' ? '去添加' : '去填写'}
      </ActionButton>
    );
  return step.ways?.map((way, index) => {
    const button = { size: 'small', icon: null, uiRole: role(index) } as const;
    if (!isAction(way)) {
      const [label, page] = PLAN_BUTTONS[way];
      return (
        <ActionButton key={way} {...button} onClick={() => void navigate(page)}>
          {label}
        </ActionButton>
      );
    }
    if (way === 'answer') return <StoreAnswer key={way} state={state} answer={actions.answer} />;
    return (
      <RunButton key={way} {...button} disabled={!state.editable} run={actions[way]}>
        {ACTIONS[way]}
      </RunButton>
    );
  });
}

/**
 * Checks the keys of ACTIONS at run time. A StepAction without a key there would be looked up in
 * PLAN_BUTTONS, and destructuring the missing entry would throw.
 */
function isAction(way: WayOut): way is StepAction {
  return way in ACTIONS;
}
