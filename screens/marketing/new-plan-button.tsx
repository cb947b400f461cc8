import { PlusOutlined } from '@ant-design/icons';
import { type ActionButtonProps, RunButton } from '../kit/actions/index.ts';
import { useOpenPlan, useOpenPlanPart } from './open-plan-context.ts';

export function NewPlanButton(button: Pick<ActionButtonProps, 'type' | 'uiRole' | 'size'>) {
  const plan = useOpenPlan();
  const isBusy = useOpenPlanPart(state => state.work !== '');
  return (
    <RunButton {...button} icon={<PlusOutlined />} disabled={isBusy} run={() => plan.open()}>
      新建方案
    </RunButton>
  );
}
