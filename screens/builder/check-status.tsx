/*
 * Gives each readiness status its label and colour, and draws the tag from them. The Record type
 * demands an entry for every ReadinessStatus, so a new status doesn't compile until it has one
 * here.
 */
import type { ReadinessStatus } from '../../contract/readiness/index.ts';
import { ToneTag } from '../kit/tone-tag.tsx';

/** The text and the colour of each status. */
export const checkStatusLabels: Record<ReadinessStatus, { label: string; color: string }> = {
  blocked: { label: '待补齐', color: 'orange' },
  needs_check: { label: '待检查', color: 'orange' },
  warning: { label: '有提醒', color: 'gold' },
  ready: { label: '资料已填', color: 'blue' },
  passed: { label: '正式检查通过', color: 'green' },
  expired: { label: '检查已过期', color: 'orange' },
};

export function CheckStatusTag({ status }: { status: ReadinessStatus }) {
  const { label, color } = checkStatusLabels[status];
  return <ToneTag color={color}>{label}</ToneTag>;
}
