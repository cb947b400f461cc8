import { type Draft, targetStores } from '../../contract/drafts.ts';
import { type ListingJob, mayHaveRecord } from '../../contract/jobs.ts';
import { storeField } from '../../contract/stores.ts';
import type { KnownDigests } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { requireMaterials } from './check.ts';
import { draftDigest, readDraft, requireEditing, requireUncommitted, verifyAssets } from './draft.ts';
import type { Service } from './service.ts';

export interface Approved {
  draft: Draft;
  store: string;
}

/** Asks the seller before anything is published. Returns the draft exactly as it was checked and shown. */
export async function approveListing(
  service: Service,
  job: ListingJob,
  revision: unknown,
  mode: 'execute' | 'prepare_bind',
): Promise<Approved> {
  if (mayHaveRecord(job)) throw refuse('任务已提交过商品记录，请先核对原记录；禁止重复提交');
  if (job.state !== 'checked') throw refuse('任务尚未通过检查，请先完成检查');

  const known: KnownDigests = new Map();
  const shown = await readChecked(service, job, known);
  requireEditing(shown, revision);
  const { form, assets } = shown;
  const store = await targetStore(service, shown);
  const agreed = await service.confirm({
    mode,
    title: form.title ?? '',
    store_ids: [store.id],
    store_name: store.name,
    form,
    assets,
    warnings: job.check?.warnings ?? [],
    revision: shown.revision,
  });
  if (!agreed) throw refuse(mode === 'execute' ? '用户未确认执行' : '用户未确认身份绑定准备');
  // The draft may have changed while the seller decided.
  return { draft: await readChecked(service, job, known), store: store.id };
}

/** Reads the draft. Fails when it or its images have changed since the check. */
async function readChecked(service: Service, job: ListingJob, known: KnownDigests): Promise<Draft> {
  await service.preparation.gate(job);
  const draft = await readDraft(service, job);
  requireUncommitted(draft);
  await verifyAssets(service.root, draft, known);
  if (draftDigest(draft) !== job.checked_digest) throw refuse('资料在检查后发生变化，请重新检查');
  await requireMaterials(service, job, known);
  return draft;
}

async function targetStore({ invoke }: Service, { form }: Draft): Promise<{ id: string; name: string }> {
  const [id, ...others] = targetStores(form);
  if (!id || others.length > 0) throw refuse('首版接口仅支持单店明确任务');
  const stores = (await invoke('stores.list')).filter(store => store.record_id === id);
  const name = stores.length === 1 && stores[0] && storeField(stores[0], '店铺后台名称');
  if (typeof name !== 'string' || name === '') throw refuse('目标店铺没有唯一的店铺后台名称');
  return { id, name };
}
