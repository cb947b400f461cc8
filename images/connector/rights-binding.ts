/*
 * Ties a plan to a snapshot of what the registry knows about the rights to its model and photos.
 * bindRights makes the binding, requireSameRights checks later that registry and plan still agree
 * with it, and confirmReferenceRights replaces it when the seller declares a right. Photos are
 * matched by the digest of their bytes throughout. The plan holds a full copy of the snapshot, so
 * a change in the registry shows as a difference between the two.
 */
import type { PayloadOf } from '../../contract/commands/index.ts';
import type { PlanReference } from '../../contract/images/making.ts';
import type {
  BoundRight,
  RightsBinding,
  RightsIdentity,
  RightsSnapshot,
} from '../../contract/images/rights.ts';
import { isDigest, writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import type { imageRights } from '../plans/sop-image-license-registry/index.ts';
import { isUnanswered } from './image-state.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import type { ImagePlans } from './stored-plans.ts';

export type RightsRegistry = ReturnType<typeof imageRights>;

/**
 * Stands for a photo without an entry. It isn't among the settled ones below, so the seller can
 * still declare a right to it.
 */
const UNKNOWN_RIGHTS = 'evidence_unavailable';
const SETTLED: readonly string[] = ['declared', 'verified'];

/** Binds a plan to what is known now about the rights to use its model and its photos. */
export async function bindRights(
  registry: RightsRegistry,
  identity: RightsIdentity,
  references: PlanReference[],
): Promise<RightsBinding> {
  // Compares just the fields of the identity, so snapshots with different rights to photos match
  // alike. An extra field in the identity would be compared too, and could prevent a match.
  const isSame = (snapshot: RightsSnapshot) =>
    Object.entries(identity).every(([key, value]) => snapshot[key as keyof RightsIdentity] === value);
  // Of several matches the last in the registry's list is taken, so the order of that list
  // matters.
  const known = (await registry.list()).findLast(isSame);
  const snapshot = known ?? (await registry.save({ ...identity, base_revision: 0 }));
  return bindingTo(snapshot, identity, references);
}

/** Fails when the snapshot that a plan was made with isn't there any more, or says something else. */
export async function requireSameRights(
  registry: RightsRegistry,
  { license_registry_binding: binding, references }: ConnectorPlan,
): Promise<void> {
  const found = await registry.resolve(binding);
  // Compares the whole content, so an edit that left the revision alone would be noticed too.
  if (writtenDigest(found) !== writtenDigest(binding.snapshot))
    throw refuse('图片的授权登记有改动，请重新开始做图');
  // Worked out anew from the plan's present photos. A photo that was added or exchanged has no
  // equal among the bound rights and is refused; a bound right whose photo is gone does no harm.
  const expected = boundRights(found, references).map(writtenDigest);
  const bound = new Set(binding.reference_rights.map(writtenDigest));
  if (!expected.every(right => bound.has(right))) throw refuse('照片的使用权登记有改动，请重新开始做图');
}

/** What is known about the photos of a plan. */
function boundRights(
  { reference_rights }: RightsSnapshot,
  references: Pick<PlanReference, 'id' | 'sha256'>[],
): BoundRight[] {
  // The entry found is spread last, so its status replaces the unknown one. Spreading undefined
  // changes nothing. Two references with the same bytes get the same right, each under its own id.
  return references.map(({ id, sha256 }): BoundRight => {
    const known = reference_rights.find(({ source_sha256 }) => source_sha256 === sha256);
    return { source_id: id, source_sha256: sha256, status: UNKNOWN_RIGHTS, ...known };
  });
}

export type RightsConfirmation = PayloadOf<'sop.image_plan_reference_rights_confirm'>;

/** The seller declares that they may use a photo. `isBusy` tells whether somebody works with the plan now. */
export async function confirmReferenceRights(
  { plan_id, approval_digest, source_sha256, evidence_ref = '', basis }: RightsConfirmation,
  { plans, registry, isBusy }: { plans: ImagePlans; registry: RightsRegistry; isBusy: boolean },
): Promise<ConnectorPlan> {
  const plan = plans.read(plan_id);
  const { state, slots, references, license_registry_binding: binding } = plan;
  // One attempt in one slot is enough: an image already ordered must keep the rights it was
  // ordered under.
  const wasBegun = slots.some(slot => slot.attempt || isUnanswered(slot));
  if (state === 'accepted' || isBusy || wasBegun)
    throw refuse('当前图片计划已执行或验收，不能修改许可快照；请创建新的图片规划版本');
  // The seller confirms what they have seen. If the plan has changed since, its digest differs.
  if (approval_digest !== plan.approval_digest) throw refuse('图片规划有改动，请重新打开后再确认');
  if (!isDigest(source_sha256) || !references.some(({ sha256 }) => sha256 === source_sha256))
    throw refuse('参考图SHA与当前图片计划不匹配');
  const known = binding.reference_rights.find(right => right.source_sha256 === source_sha256);
  // Confirming twice stores nothing new, and a verified right isn't lowered to a declared one.
  if (known && SETTLED.includes(known.status)) return plan;

  // Drops what belongs to the old snapshot itself. Its revision goes along as base_revision, to
  // say which one this builds on.
  const { version: _version, revision, created_at: _time, digest: _digest, ...rights } = binding.snapshot;
  const snapshot = await registry.save({
    ...rights,
    reference_rights: [
      ...rights.reference_rights.filter(right => right.source_sha256 !== source_sha256),
      {
        source_sha256,
        status: 'declared',
        evidence_ref: String(evidence_ref).trim(),
        basis: String(basis ?? '').trim() || '商家声明拥有使用权',
        verified_at: null,
      },
    ],
    base_revision: revision,
  });
  // Comes after the registry has saved. If saving fails, the plan stays as it was; if this change
  // fails, the plan still points to its old snapshot. The new digest makes a view opened earlier
  // out of date.
  return plans.change(plan_id, current => {
    const changed = { ...current, license_registry_binding: bindingTo(snapshot, binding, references) };
    return { ...changed, approval_digest: writtenDigest(changed) };
  });
}

/**
 * Takes the five fields by name, because confirmReferenceRights passes a whole old binding as the
 * identity, and its revision and snapshot mustn't get into the new one.
 */
function bindingTo(
  snapshot: RightsSnapshot,
  { profile_id, provider, service, model, model_version }: RightsIdentity,
  references: PlanReference[],
): RightsBinding {
  const { revision, digest } = snapshot;
  return {
    profile_id,
    provider,
    service,
    model,
    model_version,
    revision,
    digest,
    snapshot,
    reference_rights: boundRights(snapshot, references),
  };
}
