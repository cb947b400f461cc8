import { RunButton } from '../../kit/actions/index.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { OutcomeLine } from '../outcome-line.tsx';
import { PLAN_PLACE } from '../plan-steps.ts';
import { WorkLine } from '../work-line.tsx';
import { PLACES } from './actions.ts';
import type { Editor } from './editor.ts';
import { nextSteps, type Step } from './steps.ts';

/** The outcomes of the steps that are taken here. Those of other buttons stand beside them. */
const TAKEN_HERE = [PLACES.adopt, PLACES.check, PLACES.policy, PLACES.generate, PLAN_PLACE];

/** How far the plan is, and the next step. It stays in sight while the seller scrolls. */
export function EditorBar({ editor }: { editor: Editor }) {
  const { product, state, facts } = editor;
  const { hint, main, second } = nextSteps(editor);
  const locked = state.work !== null;
  const run =
    ({ take }: Step) =>
    async () =>
      void (await take());
  return (
    <div className="plan-editor-bar">
      <div className="controls">
        <StatusTag status={facts.record.state ?? '未生成'} />
        <span className="plan-editor-hint">{hint}</span>
        <div className="controls-end">
          {second && (
            <RunButton disabled={locked} disabledReason="正在处理，请稍候" run={run(second)}>
              {second.label}
            </RunButton>
          )}
          <RunButton
            type="primary"
            uiRole="primary"
            disabled={locked}
            disabledReason="正在处理，请稍候"
            run={run(main)}
          >
            {main.label}
          </RunButton>
        </div>
      </div>
      {state.work && <WorkLine product={product} work={state.work} />}
      {TAKEN_HERE.map(place => (
        <OutcomeLine key={place} outcome={state.outcomes[place]} />
      ))}
    </div>
  );
}
