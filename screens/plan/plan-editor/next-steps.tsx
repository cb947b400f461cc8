import { RunButton } from '../../kit/actions/index.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { PLAN_PLACE } from '../plan-steps.ts';
import { WorkLine } from '../work-line.tsx';
import { PLACES } from './actions.ts';
import type { Editor } from './editor.ts';
import { nextSteps } from './steps.ts';

const BUSY = '正在处理，请稍候';

/** What is open, and the step that settles it. It stays in sight while the seller scrolls. */
export function NextSteps({ editor }: { editor: Editor }) {
  const { hint, main, second } = nextSteps(editor);
  const locked = editor.state.work !== null;
  return (
    <div className="controls">
      <span className="plan-editor-hint">{hint}</span>
      {second && (
        <RunButton disabled={locked} disabledReason={BUSY} run={async () => second.take()}>
          {second.label}
        </RunButton>
      )}
      <RunButton
        type="primary"
        uiRole="primary"
        disabled={locked}
        disabledReason={BUSY}
        run={async () => main.take()}
      >
        {main.label}
      </RunButton>
    </div>
  );
}

/** The outcomes of these steps. Those of other buttons stand beside them. */
const TAKEN_HERE = [PLACES.adopt, PLACES.check, PLACES.policy, PLACES.generate, PLAN_PLACE];

/** What runs now, and how the last steps have ended. */
export function Outcomes({ editor: { product, state } }: { editor: Editor }) {
  const ended = TAKEN_HERE.flatMap(place => state.outcomes[place] ?? []);
  if (!state.work && ended.length === 0) return null;
  return (
    <div className="plan-editor-outcomes">
      {state.work && <WorkLine product={product} work={state.work} />}
      {ended.map(outcome => (
        <OutcomeLine key={outcome.text} outcome={outcome} />
      ))}
    </div>
  );
}
