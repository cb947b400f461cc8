/*
 * Picks the single most pressing message for an offer and draws it as an alert, with a button to
 * the plan if there is one. noticeFor returns at the first case that applies, so the order of its
 * tests is the ranking: failure, doubtful result, closed offer, too many SKUs, last attempt
 * failed. OfferDialog relies on this order when it tells Gaps which error is already on top.
 */
import { Alert, type AlertProps } from 'antd';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { RunButton } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { isClosed, type OpenOfferState } from '../open-offer.ts';
import { firstOf } from './gaps.tsx';

interface Props extends Pick<OpenOfferState, 'record' | 'failure'> {
  preview: NonNullable<OpenOfferState['preview']>;
  openPlan(plan_id: string): Promise<void>;
}

/** What blocks the way to a plan, above everything else. There is one at most. */
export function Notice({ openPlan, ...offer }: Props) {
  // A skipped record may still carry a plan_id, but gets no button for it.
  const plan_id = offer.record?.plan_id;
  const notice = noticeFor(offer);
  if (!notice) return null;
  return (
    <Alert
      className="alert-line offer-notice"
      showIcon
      {...notice}
      action={
        plan_id && offer.record?.status !== 'skipped' ? (
          <RunButton size="small" uiRole="functional" icon={null} run={() => openPlan(plan_id)}>
            {isClosed(offer) ? '打开方案' : '打开原方案'}
          </RunButton>
        ) : undefined
      }
    />
  );
}

function noticeFor({
  preview,
  record,
  failure,
}: Omit<Props, 'openPlan'>): Pick<AlertProps, 'type' | 'title' | 'description'> | null {
  const { active_sku_count, sku_limit, reduction_suggestions } = preview;
  // A failure of the latest action outranks the state of the record. If leavesDoubt says the
  // outcome is unclear, it is shown as a warning and not as an error.
  if (failure)
    return leavesDoubt(failure)
      ? { type: 'warning', title: '结果未知', description: failure }
      : { type: 'error', title: '没有成功', description: failure };
  if (record?.status === 'needs_review') {
    const reason = userErrorText(record.failure_reason) || '上次生成没有收到结果，方案可能已经写好。';
    // With a plan_id the button leads to the plan. Without one the seller has to look for it by
    // name, so the description adds how.
    return record.plan_id
      ? { type: 'warning', title: '请先打开原方案核对', description: reason }
      : {
          type: 'warning',
          title: '结果需要核对',
          description: `${reason} 请到“商品方案”找同名商品，找不到再重新生成。`,
        };
  }
  if (record && isClosed({ record }))
    return {
      type: 'info',
      title: record.status === 'generated' ? '方案已生成' : '方案正在准备，这里只能查看',
      description: record.generation_stage,
    };
  // With 53 active SKUs and a limit of 50, the title asks for 3 to be moved out. Exactly 50
  // passes.
  if (active_sku_count > sku_limit) {
    const reasons = reduction_suggestions.map(({ reason }) => reason);
    return {
      type: 'warning',
      title: `最多 ${sku_limit} 个SKU，还需要移出 ${active_sku_count - sku_limit} 个`,
      description: reasons.length > 0 && `建议：${firstOf(reasons)}`,
    };
  }
  if (record?.status === 'failed')
    return {
      type: 'error',
      title: '上次没有生成',
      description: userErrorText(record.failure_reason),
    };
  return null;
}
