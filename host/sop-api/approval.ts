import { type Draft, targetStores } from '../../contract/drafts.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import { storeField } from '../../contract/stores.ts';
import { requireMaterials } from './check.ts';
import type { Confirmation } from './confirmation.ts';
import { draftDigest, readDraft, verifyAssets } from './draft.ts';
import { refuse } from './refusal.ts';
import type { Service } from './service.ts';

/** Nothing leads from a job that has once reached for the outside to a second record or publication. */
export function requireUnpublished(job: ListingJob): void {
  if (job.record_id || job.bind_pending || job.commit_started) {
    throw refuse('任务已提交过商品记录，请先核对原记录；禁止重复提交');
  }
  if (job.state !== 'checked') throw refuse('任务尚未通过检查，请先完成检查');
}

/** The draft, if it and its images are still exactly what was checked. */
export async function readChecked(service: Service, job: ListingJob): Promise<Draft> {
  await service.preparation.gate(job);
  const draft = await readDraft(service, job);
  await verifyAssets(service.root, draft);
  if (draftDigest(draft) !== job.checked_digest) throw refuse('资料在检查后发生变化，请重新检查');
  await requireMaterials(service, job);
  return draft;
}

/** The one store that a listing is for, by its id. Fails when the seller doesn't agree to it. */
export async function confirmStore(
  { invoke, confirm }: Service,
  job: ListingJob,
  draft: Draft,
  mode: 'execute' | 'prepare_bind',
): Promise<string> {
  const { form, assets, revision } = draft;
  const store_ids = targetStores(form);
  const [store_id] = store_ids;
  if (!store_id || store_ids.length > 1) throw refuse('首版接口仅支持单店明确任务');
  const stores = (await invoke('stores.list')).filter(store => store.record_id === store_id);
  const store_name = stores.length === 1 && stores[0] && storeField(stores[0], '店铺后台名称');
  if (typeof store_name !== 'string' || store_name === '') throw refuse('目标店铺没有唯一的店铺后台名称');

  const request: Confirmation = {
    mode,
    title: form.title ?? '',
    store_ids,
    store_name,
    form,
    assets,
    warnings: job.check?.warnings ?? [],
    revision,
  };
  if (!(await confirm(request))) {
    throw refuse(mode === 'execute' ? '用户未确认执行' : '用户未确认身份绑定准备');
  }
  return store_id;
}
