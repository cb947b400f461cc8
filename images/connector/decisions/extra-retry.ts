import type { PayloadOf } from '../../../contract/commands/index.ts';
import { retriesLeft } from '../../../contract/images/costs.ts';
import type {
  ExtraRetry,
  ExtraRetryAuthorization,
  RejectedSlot,
} from '../../../contract/images/decisions.ts';
import { withParts } from '../../../contract/images/painted-parts.ts';
import { LONGEST_REASON } from '../../../contract/limits.ts';
import { asList, isFilled, isRecord } from '../../../contract/payload.ts';
import { isDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { canBeMadeAgain, changePictures, findPicture, hasPassed } from '../image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from '../plan-fields.ts';

const LONGEST_ID = 200;

/** The seller wants one more try for an image that has none left. Undefined when they don't. */
export function readExtraRetry({
  extra_retry: retry,
  rejected_slots,
}: PayloadOf<'sop.image_run'>): ExtraRetry | undefined {
  if (retry === undefined) return undefined;
  const { decision_id, slot_id, asset_sha256, extra_attempts, cost_confirmed, evidence } = isRecord(retry)
    ? retry
    : ({} as Partial<ExtraRetry>);
  const hasId =
    isFilled(decision_id) && decision_id === decision_id.trim() && decision_id.length <= LONGEST_ID;
  if (!hasId || extra_attempts !== 1 || cost_confirmed !== true)
    throw refuse('再做一次要单独确认费用，请重新确认', 400);
  if (!isFilled(evidence) || evidence.length > LONGEST_REASON)
    throw refuse(`请填写再做一次的原因，最多 ${LONGEST_REASON} 字`, 400);
  if (!isDigest(asset_sha256)) throw refuse('追加重试授权缺少有效图片哈希', 400);
  const [rejected, ...more] = asList(rejected_slots) as Partial<RejectedSlot>[];
  if (more.length > 0 || rejected?.id !== slot_id || rejected?.asset_sha256 !== asset_sha256)
    throw refuse('再做一次只能用于一张图片，请重新确认', 400);
  return { ...retry, evidence: evidence.trim() };
}

/** Whether the seller's decision was carried out already. Fails when it was about something else. */
export function isCarriedOut(retry: ExtraRetry, plan: ConnectorPlan, all: readonly ConnectorPlan[]): boolean {
  const isThis = ({ decision_id }: ExtraRetryAuthorization) => decision_id === retry.decision_id;
  const owner = all.find(({ extra_retry_authorizations: known }) => known?.some(isThis));
  const earlier = owner?.extra_retry_authorizations?.find(isThis);
  if (!earlier) return false;
  const isSame = (['slot_id', 'asset_sha256', 'evidence'] as const).every(key => earlier[key] === retry[key]);
  if (owner?.id !== plan.id || !isSame) throw refuse('这次确认已经用于另一张图片，请重新确认');
  return true;
}

/** Only the image that the seller has seen, and only when the next usual run would make no other one. */
export function requireLastResort({ slot_id, asset_sha256 }: ExtraRetry, plan: ConnectorPlan): void {
  const slot = findPicture(plan, slot_id);
  if (!slot || slot.asset?.sha256 !== asset_sha256 || retriesLeft(slot) > 0)
    throw refuse('追加重试授权绑定的失败图片已变化或未达到重试上限');
  const isFinished = (other: ConnectorSlot) =>
    hasPassed(other) || (other.asset !== undefined && !canBeMadeAgain(other));
  if (!withParts(plan.slots).every(other => other === slot || isFinished(other)))
    throw refuse('追加单槽重试要求其余图片均已核验且文件未变化');
}

/** The plan as the seller agrees to it: this image can be made once more, and no other one is made again. */
export function withExtraTry(
  plan: ConnectorPlan,
  { decision_id, slot_id, asset_sha256, evidence }: ExtraRetry,
): ConnectorPlan {
  const authorization: ExtraRetryAuthorization = {
    decision_id,
    slot_id,
    asset_sha256,
    evidence,
    retry_count_before: findPicture(plan, slot_id)?.quality_retries ?? 0,
    status: 'reserved',
    reserved_at: new Date().toISOString(),
  };
  return {
    ...plan,
    slots: changePictures(plan.slots, slot =>
      slot.id === slot_id ? { extra_tries: (slot.extra_tries ?? 0) + 1 } : { fits_set: hasPassed(slot) },
    ),
    extra_retry_authorizations: [...extraRetries(plan), authorization],
  };
}

/** The seller's decisions, with what has become of them. As long as one is the last of its image, the image tells that. */
export function extraRetries({
  slots,
  extra_retry_authorizations: known = [],
}: Pick<ConnectorPlan, 'slots' | 'extra_retry_authorizations'>): ExtraRetryAuthorization[] {
  return known.map(authorization => {
    const slot = findPicture({ slots }, authorization.slot_id);
    return slot && authorization.status === 'reserved' ? followed(authorization, slot) : authorization;
  });
}

function followed(authorization: ExtraRetryAuthorization, slot: ConnectorSlot): ExtraRetryAuthorization {
  const { asset, attempt, review, quality_retries = 0 } = slot;
  if (quality_retries <= authorization.retry_count_before || !attempt) return authorization;
  const used = { ...authorization, generation_attempt_id: attempt.id };
  if (!asset || review?.asset_sha256 !== asset.sha256) return { ...used, status: 'submitted' };
  return { ...used, status: hasPassed(slot) ? 'completed' : 'failed', result_asset_sha256: asset.sha256 };
}
