import { join } from 'node:path';
import type { Payload } from '../../../contract/commands/index.ts';
import type { RightsBinding, RightsIdentity, RightsSnapshot } from '../../../contract/images/rights.ts';
import { isRecord } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { DamagedFileError, readJson, replaceFile } from '../../../platform/files.ts';
import { createTurns } from '../../../platform/turns.ts';
import { readRights } from './rights.ts';
import { checkSnapshot, newSnapshot, rightsOf } from './rights-at-a-time.ts';
import { RightsError } from './rights-error.ts';

/** What names a snapshot in an image plan. */
type Binding = Pick<RightsBinding, 'revision' | 'digest' | keyof RightsIdentity>;

const inTurn = createTurns();

/** The rights to use the pictures of image models, in a file of the project. It only grows. */
export function imageRights(root: string) {
  const file = join(root, 'runtime/image-rights.json');
  return {
    /** All snapshots, the oldest first. */
    list: () => readSnapshots(file),
    /** Adds the next snapshot of a model, or returns its last one when that says the same. */
    save: (payload: Payload) => inTurn(file, () => save(file, payload)),
    /** The snapshot that an image plan was made with. */
    resolve: (binding: Binding) => resolve(file, binding),
  };
}

async function save(file: string, { base_revision, ...payload }: Payload): Promise<RightsSnapshot> {
  if (base_revision === undefined) throw outdated('base_revision_required');
  if (!Number.isSafeInteger(base_revision) || Number(base_revision) < 0)
    throw outdated('base_revision_invalid');
  const rights = readRights(payload);
  const snapshots = await readSnapshots(file);
  const latest = snapshots.findLast(snapshot => modelOf(snapshot) === modelOf(rights));
  if (latest && canonicalDigest(rightsOf(latest)) === canonicalDigest(rights)) return latest;
  const current_revision = latest?.revision ?? 0;
  if (base_revision !== current_revision)
    throw outdated('revision_conflict', { current_revision, base_revision });
  const added = newSnapshot(rights, current_revision + 1);
  await replaceFile(file, JSON.stringify({ version: 1, records: [...snapshots, added] }, null, 2));
  return added;
}

async function resolve(file: string, binding: Binding): Promise<RightsSnapshot> {
  const found = (await readSnapshots(file)).find(
    snapshot =>
      snapshot.digest === binding.digest &&
      snapshot.revision === binding.revision &&
      modelOf(snapshot) === modelOf(binding),
  );
  if (!found) throw new RightsError('找不到这些图片的授权登记，请重新开始做图', 'snapshot_not_found');
  return found;
}

async function readSnapshots(file: string): Promise<RightsSnapshot[]> {
  try {
    const content = await readJson(file, { limit: Infinity });
    return content === undefined ? [] : checkSnapshots(content);
  } catch (error) {
    if (error instanceof DamagedFileError) throw changedByHand('registry_json_invalid');
    throw error instanceof RightsError ? changedByHand(error.details.reason) : error;
  }
}

/** The snapshots in a file. Earlier files are only a list of them. */
function checkSnapshots(content: unknown): RightsSnapshot[] {
  const records = isRecord(content) && content.version === 1 ? content.records : content;
  if (!Array.isArray(records)) throw changedByHand('registry_invalid');
  const snapshots = records.map(checkSnapshot);
  const revisions = new Map<string, number>();
  for (const { revision, ...snapshot } of snapshots) {
    const model = modelOf(snapshot);
    if (revision !== (revisions.get(model) ?? 0) + 1) throw changedByHand('revision_sequence_invalid');
    revisions.set(model, revision);
  }
  return snapshots;
}

/** The same text for all snapshots of a model. */
function modelOf({ profile_id, provider, service, model, model_version }: RightsIdentity): string {
  return JSON.stringify([profile_id, provider, service, model, model_version]);
}

function changedByHand(reason: string): RightsError {
  const message =
    '图片授权登记（runtime/image-rights.json）被改动过，不能使用。请恢复改动前的文件；' +
    '没有备份时，把它移到别的文件夹，再重新开始做图';
  return new RightsError(message, reason);
}

function outdated(reason: string, details?: Payload): RightsError {
  return new RightsError('图片授权登记在别处有改动，请重新打开这个商品，再保存一次', reason, details);
}
