/*
 * Keeps every revision of each store's style in one JSON file below the project's root. Listing,
 * saving and resolving each read the whole file anew and check it, so nothing is cached between
 * calls. A save appends one revision and replaces the file, and saves take turns because the next
 * number depends on what was just read. Values from outside and values from the file pass the same
 * validators, which throw a `NeedsReviewError` with a text for people and a reason for programs.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';
import {
  FORBIDDEN,
  type StoreStyleBinding,
  type StoreStyleProfile,
  type StoreStyleVisual,
} from '../../contract/images/store-styles.ts';
import { type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { isFilled, isRecord } from '../../contract/payload.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { replaceFile } from '../../platform/files.ts';
import { createTurns } from '../../platform/turns.ts';
import { NeedsReviewError } from '../design/needs-review.ts';

/** How the images of each store look, in a file of the project. It only grows. */
export interface StoreStyleRegistry {
  /** All revisions, in the order in which they were saved. With `stores`, only theirs. */
  list(stores?: string[]): StoreStyleProfile[];
  /** Adds the next revision of a store's style, or returns the last one when that says the same. */
  save(change: StyleChange): Promise<StoreStyleProfile>;
  /**
   * The style that images for all these stores follow: one revision of each store, by default the last one. `bindings`
   * name other revisions.
   */
  resolve(stores: string[], bindings?: unknown): StoreStyleProfile[];
}

/**
 * All unknown, because the values come from outside; `save` checks each before it is stored.
 */
type StyleChange = Record<'store_id' | 'base_revision' | 'visual' | 'evidence', unknown>;

type Check = (value: unknown) => boolean;

const FILE = 'runtime/sop-api/store-styles.json';
/**
 * At most 96 characters, the first a letter or digit, so '../a' is no store.
 */
const STORE_ID = /^[A-Za-z0-9][\w.-]{0,95}$/;
const PROFILE_ID = /^[0-9a-fA-F-]{36}$/;
/** In UTF-16 units. */
const LONGEST_EVIDENCE = 4096;
/**
 * A binding must agree with a saved revision in all four. With the digest among them, the right
 * number isn't enough.
 */
const IDENTITY = ['store_id', 'profile_id', 'revision', 'digest'] satisfies (keyof StoreStyleBinding)[];

/** Each part of a style with the refusal of a value that can't be used. */
const VISUAL: Record<keyof StoreStyleVisual, [check: Check, refusal: string]> = {
  background: [value => value === '#ffffff' || value === '#f5f5f5', '图片背景只能是白色或浅灰色'],
  lighting: [value => value === 'preserve_source', '图片只能保留原图的光线'],
  alignment: [value => value === 'center', '商品只能放在图片中间'],
  subject_ratio: [isSubjectRatio, '商品占图片的比例：最小值为25%至85%，最大值不小于最小值且不超过95%'],
  safe_margin_ratio: [value => isBetween(value, 0.03, 0.1), '图片四周的留白需为3%至10%'],
  forbidden: [value => isDeepStrictEqual(value, FORBIDDEN), '禁止添加到图片的内容不能修改'],
};

/**
 * One for the module, keyed by the file's path, so two registries with the same root also wait for
 * each other.
 */
const inTurn = createTurns();

export function createRegistry({ root }: { root: string }): StoreStyleRegistry {
  const file = join(root, FILE);
  return {
    list(stores) {
      // The whole file is checked before the filter, so one damaged revision stops the listing of
      // all stores.
      const profiles = readProfiles(file);
      return stores ? profiles.filter(({ store_id }) => stores.includes(store_id)) : profiles;
    },
    // Reading belongs inside the turn. Two saves that read the same content would both add the
    // same revision number, and the later write would drop the earlier one.
    save: change => inTurn(file, () => save(file, change)),
    resolve: (stores, bindings) => resolve(readProfiles(file), stores, bindings),
  };
}

/** The stores of a listing, in the order in which their styles are kept with its images. */
export function storeIds(form: DraftForm): string[] {
  // Sorted, so the same stores give the same list in whatever order they were chosen. `resolve`
  // sorts in the same way.
  const ids = [...new Set(targetStores(form))].sort();
  if (!ids.every(isStoreId)) throw new NeedsReviewError('目标店铺无效，请重新选择店铺', 'store_id_invalid');
  return ids;
}

/**
 * Unknown fields are refused first. Missing ones fail in the loop, which runs over the known parts
 * and hands their checks undefined.
 */
export function validateVisual(visual: unknown): StoreStyleVisual {
  if (!isRecord(visual) || !Object.keys(visual).every(key => Object.hasOwn(VISUAL, key)))
    throw new NeedsReviewError('店铺风格没有保存，请重新打开这个商品，再试一次', 'visual_fields');
  for (const [key, [check, refusal]] of Object.entries(VISUAL))
    if (!check(visual[key])) throw new NeedsReviewError(refusal, `visual_${key}`);
  // A copy, so that later changes to the caller's object don't reach the style that was checked.
  return structuredClone(visual) as unknown as StoreStyleVisual;
}

/** Fails when a revision isn't as it was saved. */
export function validateSnapshot(profile: unknown): StoreStyleProfile {
  if (!isRecord(profile)) throw damaged('snapshot_fields');
  // Known fields are taken out in two steps, and whatever remains is unknown. `identity` then
  // holds just the four fields that `newSnapshot` needs besides the visual and the evidence.
  const { version, visual, visual_digest, digest, evidence, ...identity } = profile;
  const { store_id, profile_id, revision, created_at, ...unknown } = identity;
  if (Object.keys(unknown).length > 0) throw damaged('snapshot_fields');
  const isIdentity =
    version === 1 &&
    isStoreId(store_id) &&
    PROFILE_ID.test(String(profile_id)) &&
    Number.isSafeInteger(revision) &&
    Number(revision) >= 1 &&
    typeof created_at === 'string' &&
    !Number.isNaN(Date.parse(created_at));
  if (!isIdentity) throw damaged('snapshot_identity');
  // Builds the revision again from its content, which yields the digests that the stored ones must
  // equal.
  const snapshot = newSnapshot({
    ...(identity as Pick<StoreStyleProfile, 'store_id' | 'profile_id' | 'revision' | 'created_at'>),
    visual: validateVisual(visual),
    evidence: readEvidence(evidence),
  });
  // Compared first, because a changed visual alters both digests and this reason is the more exact
  // one.
  if (visual_digest !== snapshot.visual_digest) throw damaged('snapshot_visual_digest_mismatch');
  if (digest !== snapshot.digest) throw damaged('snapshot_digest_mismatch');
  return snapshot;
}

async function save(file: string, change: StyleChange): Promise<StoreStyleProfile> {
  const { store_id, base_revision } = change;
  if (!isStoreId(store_id)) throw new NeedsReviewError('店铺无效，请重新选择店铺', 'save_store_id');
  const visual = validateVisual(change.visual);
  const evidence = readEvidence(change.evidence);
  const profiles = readProfiles(file);
  const latest = latestOf(profiles, store_id);
  const current_revision = latest?.revision ?? 0;
  // Without an earlier revision the evidence is undefined and can't equal the text. With revision
  // 2 saved, the same style sent again on base 1 returns revision 2, while base 3 goes on to the
  // conflict.
  const isKnown = latest?.evidence === evidence && isDeepStrictEqual(latest.visual, visual);
  // Saved again after a lost answer, it is still one revision.
  if (isKnown && Number(base_revision) <= current_revision) return latest;
  // A store without a style counts as revision 0, so its first save needs the number 0. The
  // comparison is strict: the text '0' is a conflict.
  if (base_revision !== current_revision)
    throw new NeedsReviewError('店铺风格在别处有改动，请重新打开这个商品，再保存一次', 'revision_conflict', {
      current_revision,
      base_revision,
    });
  const added = newSnapshot({
    store_id,
    profile_id: latest?.profile_id ?? randomUUID(),
    revision: current_revision + 1,
    visual,
    evidence,
    created_at: new Date().toISOString(),
  });
  // Old revisions are written back too, because bindings of earlier images still point to them.
  await replaceFile(file, JSON.stringify({ version: 1, profiles: [...profiles, added] }, null, 2));
  return added;
}

function resolve(profiles: StoreStyleProfile[], stores: string[], bindings: unknown): StoreStyleProfile[] {
  const ids = [...new Set(stores)].sort();
  if (ids.length === 0) throw new NeedsReviewError('请先选择目标店铺', 'resolve_store_required');
  // Only undefined asks for the last styles. Null counts as bindings and is refused for not being
  // a list.
  const resolved =
    bindings === undefined ? latestStyles(profiles, ids) : boundStyles(profiles, ids, bindings);
  // Compares the looks alone, so stores may differ in evidence and revision number.
  if (new Set(resolved.map(({ visual_digest }) => visual_digest)).size > 1)
    throw new NeedsReviewError('目标店铺的风格不一样，请统一后再做图', 'resolve_visuals_differ');
  return resolved;
}

function latestStyles(profiles: StoreStyleProfile[], ids: string[]): StoreStyleProfile[] {
  return ids.map(store_id => {
    const latest = latestOf(profiles, store_id);
    if (latest) return latest;
    throw new NeedsReviewError('请先保存目标店铺的风格', 'resolve_profile_missing', { store_id });
  });
}

function boundStyles(profiles: StoreStyleProfile[], ids: string[], bindings: unknown): StoreStyleProfile[] {
  const changed = (reason: string, details?: Payload) =>
    new NeedsReviewError('店铺风格和目标店铺对不上，请重新选择', reason, details);
  if (!Array.isArray(bindings) || bindings.length !== ids.length) throw changed('resolve_binding_required');
  const byStore = new Map(bindings.filter(isRecord).map(binding => [binding.store_id, binding]));
  // Entries that aren't records were dropped and repeated stores merged, so either leaves too few:
  // the same store twice gives 1 where 2 are needed.
  if (byStore.size !== ids.length) throw changed('resolve_binding_invalid');
  return ids.map(store_id => {
    const binding = byStore.get(store_id);
    const { revision } = binding ?? {};
    // A store without a binding compares with undefined throughout and finds nothing, as saved
    // revisions have all four fields.
    const found = profiles.find(profile => IDENTITY.every(key => profile[key] === binding?.[key]));
    if (!found) throw changed('resolve_binding_mismatch', { store_id, revision });
    // Whoever also says what the style is must say it as it was saved.
    if (!isDeepStrictEqual({ ...found, ...binding }, found))
      throw changed('resolve_binding_content_mismatch', { store_id, revision });
    return found;
  });
}

function readProfiles(file: string): StoreStyleProfile[] {
  if (!existsSync(file)) return [];
  // Outside the try, so that a file that can't be read isn't reported as one that was edited.
  const text = readFileSync(file, 'utf8');
  try {
    return checkProfiles(JSON.parse(text));
  } catch (error) {
    // Keeps the exact reason for programs, while people get the advice on how to restore the file.
    const reason = error instanceof NeedsReviewError ? error.analysis.reason : 'registry_corrupt';
    const message =
      `店铺风格的记录（${FILE}）被改动过，不能使用。请恢复改动前的文件；` +
      '没有备份时，把它移到别的文件夹，再重新保存店铺风格';
    throw new NeedsReviewError(message, reason);
  }
}

function checkProfiles(content: unknown): StoreStyleProfile[] {
  const { version, profiles, ...unknown } = isRecord(content) ? content : {};
  if (version !== 1 || !Array.isArray(profiles) || Object.keys(unknown).length > 0)
    throw damaged('registry_fields');
  const checked = profiles.map(validateSnapshot);
  const latest = new Map<string, StoreStyleProfile>();
  for (const profile of checked) {
    const { store_id, profile_id, revision } = profile;
    // A store not seen before starts at 0 with the id of its own first revision, so that revision
    // must be number 1 and may bring any valid id.
    const { revision: last, profile_id: known } = latest.get(store_id) ?? { revision: 0, profile_id };
    // Numbers 1, 2, 2 end here as a duplicate; 1, 3 end on the next line as a gap.
    if (revision <= last) throw damaged('registry_duplicate_revision');
    if (revision !== last + 1 || profile_id !== known) throw damaged('registry_revision_sequence');
    latest.set(store_id, profile);
  }
  return checked;
}

/**
 * Both saving and checking go through here. The digest covers all fields of `style`, so a change
 * to what goes in makes files that were saved before fail their check.
 */
function newSnapshot(
  style: Omit<StoreStyleProfile, 'version' | 'visual_digest' | 'digest'>,
): StoreStyleProfile {
  const { store_id, profile_id, revision, visual, evidence, created_at } = style;
  return {
    version: 1,
    store_id,
    profile_id,
    revision,
    visual,
    visual_digest: canonicalDigest(visual),
    digest: canonicalDigest({ version: 1, ...style }),
    evidence,
    created_at,
  };
}

/**
 * Also applied to saved revisions: a lower limit would refuse files whose longer texts were once
 * accepted.
 */
function readEvidence(evidence: unknown): string {
  if (isFilled(evidence) && evidence.length <= LONGEST_EVIDENCE) return evidence;
  throw new NeedsReviewError(`请填写这个风格的确认说明，最多 ${LONGEST_EVIDENCE} 字`, 'evidence_invalid');
}

/**
 * The last match is the highest revision, because `checkProfiles` lets only rising numbers
 * through.
 */
function latestOf(profiles: StoreStyleProfile[], store: string): StoreStyleProfile | undefined {
  return profiles.findLast(({ store_id }) => store_id === store);
}

function isStoreId(id: unknown): id is string {
  return typeof id === 'string' && STORE_ID.test(id);
}

function isSubjectRatio(ratio: unknown): boolean {
  if (!isRecord(ratio)) return false;
  const { min, max, ...unknown } = ratio;
  // The minimum is the lower bound of the maximum: 0.85 to 0.85 is accepted, 0.3 to 0.2 isn't.
  return isBetween(min, 0.25, 0.85) && isBetween(max, Number(min), 0.95) && Object.keys(unknown).length === 0;
}

function isBetween(value: unknown, least: number, most: number): boolean {
  return typeof value === 'number' && value >= least && value <= most;
}

function damaged(reason: string): NeedsReviewError {
  return new NeedsReviewError('店铺风格的记录已损坏', reason);
}
