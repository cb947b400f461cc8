import { type Draft, type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { type ListingJob, mayHaveRecord } from '../../contract/products/listing-jobs.ts';
import { storeField } from '../../contract/stores.ts';
import type { KnownDigests } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Approve } from '../../workbench/preparation/work.ts';
import type { ListingConfirmation } from '../collaborators.ts';
import { isSameListing } from './check-listing.ts';
import { requireMaterials } from './check-materials.ts';
import { draftDigest, readDraft, requireEditing, requireUncommitted, verifyAssets } from './draft.ts';
import type { Service } from './service.ts';

export interface Approved {
  draft: Draft;
  store: string;
}

const REFUSALS: Record<ListingConfirmation['mode'], string> = {
  execute: '用户未确认执行',
  prepare_bind: '用户未确认身份绑定准备',
  plan_record: '你没有同意，所以没有创建商品记录。需要时可以继续上架',
  plan_tasks: '你没有同意，所以没有生成上架任务。需要时可以继续上架',
};

/**
 * Asks the seller before anything is published. Returns the draft exactly as it was checked and shown. `examine` fails when
 * something else speaks against it: before the seller is asked, and once more when they have agreed.
 */
export async function approveListing(
  service: Service,
  job: ListingJob,
  revision: unknown,
  mode: 'execute' | 'prepare_bind',
  examine: (draft: Draft) => void = () => {},
): Promise<Approved> {
  if (mayHaveRecord(job)) throw refuse('任务已提交过商品记录，请先核对原记录；禁止重复提交');
  if (job.state !== 'checked') throw refuse('任务尚未通过检查，请先完成检查');

  const known: KnownDigests = new Map();
  const shown = await readChecked(service, job, known);
  requireEditing(shown, revision);
  examine(shown);
  const store = await requireAgreement(service, shown, mode, job.check?.warnings);
  // The draft may have changed while the seller decided.
  const draft = await readChecked(service, job, known);
  examine(draft);
  return { draft, store };
}

/**
 * Asks the seller before the listing of an adopted plan leaves the computer because another program wants it. This is for
 * one request: what the seller has agreed to is neither shown nor asked again.
 */
export function approvePlans(service: Service): Approve {
  const known: KnownDigests = new Map();
  const read = async (job: ListingJob) => {
    const draft = await readDraft(service, job);
    await verifyAssets(service.root, draft, known);
    return draft;
  };
  let agreed: Draft | undefined;
  return async (job, { creates_tasks, warnings }) => {
    let draft = await read(job);
    if (!agreed || !isSameListing(draft, agreed)) {
      const shown = draft;
      await requireAgreement(service, shown, creates_tasks ? 'plan_tasks' : 'plan_record', warnings);
      draft = await read(job);
      if (!isSameListing(draft, shown)) throw refuse('你确认时，商品有改动。请看过改动，再继续上架');
      agreed = shown;
    }
    const { id, revision, form, assets } = draft;
    return { id, revision, approved_form: form, approved_assets: assets };
  };
}

/** Returns the store of the listing. */
async function requireAgreement(
  service: Service,
  { form, assets, revision }: Draft,
  mode: ListingConfirmation['mode'],
  warnings: string[] = [],
): Promise<string> {
  const { id, name } = await targetStore(service, form);
  const agreed = await service.confirm({
    mode,
    title: form.title ?? '',
    store_ids: [id],
    store_name: name,
    form,
    assets,
    warnings,
    revision,
  });
  if (!agreed) throw refuse(REFUSALS[mode]);
  return id;
}

/** Reads the draft. Fails when it or its images have changed since the check. */
export async function readChecked(service: Service, job: ListingJob, known?: KnownDigests): Promise<Draft> {
  await service.preparation.gate(job);
  const draft = await readDraft(service, job);
  requireUncommitted(draft);
  await verifyAssets(service.root, draft, known);
  if (draftDigest(draft) !== job.checked_digest) throw refuse('资料在检查后发生变化，请重新检查');
  await requireMaterials(service, job, known);
  return draft;
}

async function targetStore({ invoke }: Service, form: DraftForm): Promise<{ id: string; name: string }> {
  const [id, ...others] = targetStores(form);
  if (!id || others.length > 0) throw refuse('首版接口仅支持单店明确任务');
  const stores = (await invoke('stores.list')).filter(store => store.record_id === id);
  const name = stores.length === 1 && stores[0] && storeField(stores[0], '店铺后台名称');
  if (typeof name !== 'string' || name === '')
    throw refuse('目标店铺的“店铺后台名称”没有填写，或和别的店铺相同，请在飞书的店铺表里修改');
  return { id, name };
}
