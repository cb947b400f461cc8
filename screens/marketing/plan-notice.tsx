/*
 * Chooses the one notice that is shown for the open plan. The order of the returns is the
 * priority: an outdated plan comes before a failure, a failure before a check, a check before the
 * task, and `before` is left when there is none of them. All of it is read from the open plan's
 * state, so closing a failure uncovers whatever stands behind it.
 */
import { Alert } from 'antd';
import type { ReactNode } from 'react';
import { LOCAL_CHECK, type MarketingCheck } from '../../contract/marketing.ts';
import { changeAround, RunButton } from '../kit/actions/index.ts';
import { FailureAlert } from '../kit/failure-alert.tsx';
import { StatusTag } from '../kit/state-colors.tsx';
import { PLAN_PLACE } from './new-plan-button.tsx';
import { hasEdits } from './open-plan.ts';
import { useOpenPlan, useOpenPlanPart } from './open-plan-context.ts';
import { taskNews } from './task-news.ts';

/**
 * The newest about the open plan: why the last action has failed, what the check has found, or what became of it. `before`
 * stands there until something has been done.
 */
export function PlanNotice({ before = null }: { before?: ReactNode }) {
  const plan = useOpenPlan();
  const isOutdated = useOpenPlanPart(state => state.isOutdated);
  const isEdited = useOpenPlanPart(hasEdits);
  const isBusy = useOpenPlanPart(state => state.work !== '');
  const failure = useOpenPlanPart(state => state.failure);
  const check = useOpenPlanPart(state => state.check);
  const task = useOpenPlanPart(state => state.task);
  const wasFound = useOpenPlanPart(state => state.wasFound);

  // Comes first, but loses no failure: its text becomes the description of this alert.
  if (isOutdated)
    return (
      <Alert
        className="marketing-notice"
        type="warning"
        showIcon
        title={isEdited ? '方案已在别处修改。重新读取会放弃你的修改。' : '方案已在别处修改，请重新读取。'}
        description={failure}
        action={
          <RunButton size="small" data-next-place={PLAN_PLACE} disabled={isBusy} run={plan.reload}>
            重新读取
          </RunButton>
        }
      />
    );
  if (failure)
    return (
      <FailureAlert
        className="marketing-notice"
        failure={failure}
        closable={{
          // Clearing the failure takes this alert away together with the button that was just
          // pressed, so the change goes through changeAround with that button.
          onClose: ({ currentTarget }) => changeAround(currentTarget, plan.clearFailure),
          'aria-label': '关闭',
        }}
      />
    );
  if (check) return <CheckNotice check={check} />;
  if (!task) return before;
  // `type` and `title` go to the alert as they are. `reason` is split off because the alert calls
  // it `description`.
  const { reason, ...news } = taskNews(task, wasFound);
  return <Alert className="alert-line marketing-notice" showIcon {...news} description={reason} />;
}

/**
 * The colour follows `valid` and the title follows `complete`, so a plan that is valid but not
 * complete gets the calm colour with a title that asks for changes. Each text is also the key of
 * its tag, so repeated findings are reduced to one.
 */
function CheckNotice({ check }: { check: MarketingCheck }) {
  const { valid, complete, errors, warnings } = check;
  const line = useCheckLine(check);
  return (
    <Alert
      className="alert-line marketing-notice"
      type={valid ? 'info' : 'error'}
      showIcon
      title={complete ? '方案检查通过' : '方案还需要修改'}
      description={
        <div className="marketing-findings">
          {[...new Set(errors)].map(error => (
            <StatusTag key={error} kind="error" status={error} />
          ))}
          {[...new Set(warnings)].map(warning => (
            <StatusTag key={warning} kind="warning" status={warning} />
          ))}
          <span>{line}</span>
        </div>
      }
    />
  );
}

/** What comes next, or what has become of this version when it was handed over already. */
function useCheckLine({ valid, message, reason }: MarketingCheck): string {
  const kind = useOpenPlanPart(state => state.form?.kind);
  const canExecute = useOpenPlanPart(state => state.capabilities?.browser_execution);
  const task = useOpenPlanPart(state => state.task);
  // A task outranks the check's own words: once the plan was handed over, the line tells its
  // outcome instead of a next step.
  if (task) return taskNews(task).reason;
  // The check's own reason stands unless the browser can execute, the plan is valid and the
  // message contains LOCAL_CHECK. Capabilities that haven't been read yet count as unable.
  if (!canExecute || !valid || !message.includes(LOCAL_CHECK)) return reason;
  const next = kind === 'full' ? '，点击交给AI智能助手开始执行。' : '。交给AI智能助手后，会到店铺后台报名。';
  return `浏览器执行器已启用；此处${LOCAL_CHECK}${next}`;
}
