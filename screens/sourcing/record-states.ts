import { OFFER_WAITS } from '../../contract/recognized-messages.ts';
import type { ListedRecord, RecordState } from '../../contract/sourcing/records.ts';
import { userErrorText } from '../kit/error-text.ts';
import type { Tone } from '../kit/state-colors.tsx';

export const STATES: Readonly<Record<RecordState, { label: string; tone: Tone }>> = {
  queued: { label: '排队中', tone: 'neutral' },
  preparing: { label: '准备中', tone: 'info' },
  generating: { label: '生成中', tone: 'info' },
  generated: { label: '已生成', tone: 'success' },
  needs_review: { label: '需要核对', tone: 'warning' },
  failed: { label: '失败', tone: 'error' },
  skipped: { label: '已跳过', tone: 'neutral' },
};

/** What helps an offer on, as the name of its button. */
export type NextStep = '取消排队' | '打开方案' | '核对' | '修改' | '重新生成' | '打开货源';

/** Null while there is nothing to do. */
export function nextStep({
  status,
  plan_id,
  prepare_error_phase: phase,
}: Pick<ListedRecord, 'status' | 'plan_id' | 'prepare_error_phase'>): NextStep | null {
  if (status === 'queued') return '取消排队';
  if (status === 'generated' && plan_id) return '打开方案';
  if (status === 'needs_review') return '核对';
  if (status !== 'failed') return null;
  if (phase === 'read') return '打开货源';
  // Without a phase, the model has failed, and nothing is wrong with the offer.
  return phase ? '修改' : '重新生成';
}

/** What the title of an offer leads to. */
export function titleTarget({
  status,
  plan_id,
  prepare_error_phase: phase,
}: Pick<ListedRecord, 'status' | 'plan_id' | 'prepare_error_phase'>): 'plan' | 'source' | 'offer' {
  if (status === 'generated' && plan_id) return 'plan';
  return phase === 'read' ? 'source' : 'offer';
}

/** Why an offer is in its state, or what is being done. Empty when this would only repeat the state. */
export function stateReason({
  status,
  failure_reason,
  generation_stage: stage,
}: Pick<ListedRecord, 'status' | 'failure_reason' | 'generation_stage'>): string {
  const isRepeated = [STATES[status].label, OFFER_WAITS].includes(stage);
  return userErrorText(failure_reason) || (isRepeated ? '' : stage);
}
