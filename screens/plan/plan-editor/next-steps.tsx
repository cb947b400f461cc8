import { RunButton } from '../../kit/actions/index.ts';
import { untilLeft } from '../open-product/until-left.ts';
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
        <RunButton disabled={locked} disabledReason={BUSY} run={() => untilLeft(editor.product, second.take)}>
          {second.label}
        </RunButton>
      )}
      <RunButton
        type="primary"
        uiRole="primary"
        disabled={locked}
        disabledReason={BUSY}
        run={() => untilLeft(editor.product, main.take)}
      >
        {main.label}
      </RunButton>
    </div>
  );
}

/** What runs now, and how the last steps have ended. It is below the content, so that nothing moves when it appears. */
export function Outcomes({ editor: { product, state } }: { editor: Editor }) {
  const { work, outcomes } = state;
  const ended = [outcomes[PLACES.step], outcomes[PLAN_PLACE]].filter(Boolean);
  if (!work && ended.length === 0) return null;
  return (
    <footer className="plan-editor-outcomes">
      {work && <WorkLine product={product} work={work} />}
      {!work && ended.map(outcome => <OutcomeLine key={outcome?.text} outcome={outcome} />)}
    </footer>
  );
}
