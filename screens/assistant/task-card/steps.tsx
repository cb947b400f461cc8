/*
 * Lists the steps of a task in panels, with the state in each heading and the parameters, errors
 * and outcome inside. The panel of the first unfinished step is open by itself and moves on as
 * steps complete, until the seller opens or closes one.
 */
import { Alert, Collapse } from 'antd';
import { useState } from 'react';
import type { CommanderStep } from '../../../contract/commander.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { OriginalText } from '../../kit/original-text.tsx';
import { localizePayload, maskPayload } from '../../kit/payload-text.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { agentPlanStateLabel, agentStepTitle } from './labels.ts';
import { AgentParamsView } from './params-view.tsx';

/** What the task does, one after the other, and what has come of it. */
export function Steps({ steps }: { steps: readonly CommanderStep[] }) {
  // A failed step counts as unfinished. With the states completed, failed and pending, the second
  // is open and its error is in view. When all are completed, none is.
  const next = steps.find(({ state }) => state !== 'completed');
  /** What the seller has opened. Until then, the step that comes next is open. */
  const [opened, open] = useState<string[] | null>(null);
  // Closing the last panel leaves an empty list, not `null`, so `??` keeps it closed.
  return (
    <Collapse
      size="small"
      activeKey={opened ?? (next ? [next.id] : [])}
      onChange={open}
      items={steps.map((step, index) => ({
        key: step.id,
        label: (
          <>
            {index + 1}. {agentStepTitle(step)} <StatusTag>{agentPlanStateLabel(step.state)}</StatusTag>
          </>
        ),
        children: <StepDetails step={step} />,
      }))}
    />
  );
}

function StepDetails({
  step: { explanation, args, error, message, result, observed },
}: {
  step: CommanderStep;
}) {
  // `result` goes first, and `observed` steps in only when it is null or undefined. An outcome of
  // `false` or 0 is still shown.
  const outcome = result ?? observed;
  return (
    <div className="task-step">
      {explanation && <p>{explanation}</p>}
      <AgentParamsView value={args} />
      {error && <Alert type="error" showIcon title={userErrorText(error)} />}
      {message && <p>{message}</p>}
      {outcome !== null && outcome !== undefined && (
        <OriginalText>{JSON.stringify(localizePayload(maskPayload(outcome)), null, 2)}</OriginalText>
      )}
    </div>
  );
}
