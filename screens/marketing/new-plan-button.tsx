import { PlusOutlined } from '@ant-design/icons';
import { type ActionButtonProps, RunButton } from '../kit/actions/index.ts';
import { useOpenPlan, useOpenPlanPart } from './open-plan-context.ts';

/** Where the seller goes on with a plan that has just been opened. */
export const PLAN_PLACE = 'marketing-plan';

export function NewPlanButton(button: Pick<ActionButtonProps, 'type' | 'uiRole'>) {
  const plan = useOpenPlan();
  const isBusy = useOpenPlanPart(state => state.work !== '');
  return (
    <RunButton
      {...button}
      icon={<PlusOutlined />}
      data-next-place={PLAN_PLACE}
      disabled={isBusy}
      run={() => plan.open()}
    >
      新建方案
    </RunButton>
  );
}
