import { CheckCircleOutlined, RobotOutlined, SaveOutlined } from '@ant-design/icons';
import { message } from 'antd';
import { useRef } from 'react';
import { mayStartAgain } from '../../contract/marketing.ts';
import { ClosedReasonContext, focusPart, RunButton } from '../kit/actions/index.ts';
import { useIsTyping } from '../kit/unsaved-texts.ts';
import { useIsManual, useOpenPlan, useOpenPlanPart } from './open-plan-context.ts';
import { PlanNotice } from './plan-notice.tsx';
import { taskNews, taskStatus } from './task-news.ts';

/** What can be done with the open plan, and what has come of it. It stays in sight while the seller is at the products. */
export function PlanBar() {
  const plan = useOpenPlan();
  const bar = useRef<HTMLElement>(null);
  const work = useOpenPlanPart(state => state.work);
  const task = useOpenPlanPart(state => state.task);
  const hasProducts = useOpenPlanPart(({ form }) => form !== null && form.items.length > 0);
  const isManual = useIsManual();
  const isBusy = work !== '';
  // What is being typed makes another version.
  const isTyping = useIsTyping();
  const isHandedOver = task !== null && !mayStartAgain(task) && !isTyping;

  async function save(): Promise<void> {
    if (await plan.save()) void message.success('本机方案已保存');
  }

  async function saveAsTemplate(): Promise<void> {
    if (await plan.saveAsTemplate()) void message.success('已存为模板');
  }

  async function handOver(): Promise<void> {
    const task = await plan.handOver();
    if (!task) return;
    void message.info(`营销任务：${taskStatus(task.status, isManual)}；${taskNews(task).reason}`);
    // The button stays closed, so the focus can't return to it.
    if (!mayStartAgain(task) && document.activeElement === document.body) focusPart(bar.current);
  }

  return (
    <ClosedReasonContext value={isBusy ? `${work}，请稍候` : ''}>
      <section ref={bar} className="panel marketing-bar" aria-label="保存、检查和交给助手">
        <div className="controls">
          <RunButton icon={<SaveOutlined />} disabled={isBusy} run={save}>
            保存方案
          </RunButton>
          <RunButton disabled={isBusy} run={saveAsTemplate}>
            存为模板
          </RunButton>
          <div className="controls-end">
            <RunButton icon={<CheckCircleOutlined />} disabled={isBusy} run={plan.check}>
              检查方案
            </RunButton>
            <RunButton
              // Until then, they are the next step.
              {...(hasProducts && { type: 'primary', uiRole: 'primary' })}
              icon={<RobotOutlined />}
              disabled={isBusy || isHandedOver}
              disabledReason={
                isHandedOver ? '这个方案已经交给助手，不会重复提交。修改后可以另外报名一个活动' : undefined
              }
              run={handOver}
            >
              交给AI智能助手
            </RunButton>
          </div>
        </div>
        <PlanNotice before={<Beforehand />} />
      </section>
    </ClosedReasonContext>
  );
}

/** Stands where the notices come later, so that the buttons keep their place. */
function Beforehand() {
  const isManual = useIsManual();
  return (
    <p className="hint marketing-beforehand">
      {isManual !== undefined &&
        (isManual
          ? '这台电脑不会自动报名。检查通过后，请照着方案到店铺后台设置活动。'
          : '交给助手时会先检查，有问题就不会报名。')}
    </p>
  );
}
