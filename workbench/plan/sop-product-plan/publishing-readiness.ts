/*
 * Turns the publishing policy of a plan into points for the seller. Without a policy, one point
 * stands for all the settings. With one, the same five rows come back each time, and the reason in
 * a row is false when its setting is fine.
 */
import { MOST_PUBLISHING_RETRIES } from '../../../contract/limits.ts';
import { isFilled } from '../../../contract/payload.ts';
import type { ExecutionPolicy } from '../../../contract/products/plan.ts';
import type { Point } from './blocking-items.ts';

/** What the seller has left open about how the plan is published, and tried again after a failure. */
export function policyPoints(policy: ExecutionPolicy | null): Point[] {
  if (!policy)
    return [['execution_policy_missing', 'execution_policy', '还没有选择上架方式', '请选择上架方式']];
  const {
    publish_mode = '',
    auto_task_generation,
    retry_policy,
    inventory_policy,
    exception_policy,
  } = policy;
  // Null must not reach `Number`, which would make it 0 and so a valid choice of no retries. NaN
  // fails the integer check instead.
  const attempts = Number(retry_policy?.max_attempts ?? NaN);
  // Frozen stock needs nothing more, while stock from a source counts only when that source is
  // named.
  const hasStock =
    inventory_policy?.mode === 'frozen' ||
    (inventory_policy?.mode === 'source' && isFilled(inventory_policy.source));
  return [
    [
      'publish_mode_invalid',
      'publish_mode',
      !['manual_review', 'auto'].includes(publish_mode) && '发布方式未明确',
      '选择人工核对或自动发布',
    ],
    [
      'task_generation_invalid',
      'auto_task_generation',
      typeof auto_task_generation !== 'boolean' && '还没有选择是否自动建上架任务',
      '明确采用后是否继续生成上架任务',
    ],
    [
      'retry_policy_invalid',
      'retry_policy',
      !(Number.isInteger(attempts) && attempts >= 0 && attempts <= MOST_PUBLISHING_RETRIES) &&
        '重试次数未明确或超出允许范围',
      `请把重试次数设为 0 至 ${MOST_PUBLISHING_RETRIES} 次`,
    ],
    ['inventory_policy_invalid', 'inventory_policy', !hasStock && '库存来源未明确', '请选择库存从哪里来'],
    [
      'exception_policy_invalid',
      'exception_policy',
      exception_policy?.mode !== 'pause_for_review' && '还没有选择出错时怎么处理',
      '设置异常时暂停并人工核对',
    ],
  ];
}
