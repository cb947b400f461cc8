import { localDay } from '../../contract/days.ts';
import {
  type Draft,
  type DraftForm,
  type DraftSummary,
  targetStores,
} from '../../contract/listings/drafts.ts';
import { type StoreRecord, storeCode, storeEnabled, storeName } from '../../contract/stores.ts';
import { invokeInBackground } from '../kit/command.ts';
import { same } from '../kit/merge-changes.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import type { FormPatch } from './draft-editor/index.ts';
import { inStores } from './store-prices-and-stocks.ts';

/** The stores with which the newest listing began. */
let usual: string[] = [];

/** Said beside the stores until the seller changes them. */
export function usualStoresNote({ state, form }: Draft): string {
  const isUsual = usual.length > 0 && same(usual, targetStores(form));
  return state === 'editing' && isUsual ? '店铺和上次相同' : '';
}

/**
 * What a new listing begins with: the stores that have the last published product, and today. The seller sees both, and
 * changes them as they like. A copy of a published product gets no stores, as it would be sold there twice.
 */
export async function usualTarget(): Promise<FormPatch> {
  const publish_date = localDay(new Date());
  try {
    const [drafts, stores] = await Promise.all([
      invokeInBackground('builder.list', {}, READ_LIMIT),
      invokeInBackground('stores.list', {}, READ_LIMIT),
    ]);
    usual = usualStores(drafts, stores);
    const inUsualStores = inStores(usual) as (form: DraftForm) => DraftForm;
    return form => ({ ...inUsualStores(form), publish_date });
  } catch {
    // The seller chooses the stores then.
    return { publish_date };
  }
}

/** Whether nobody has filled in anything yet, not even the usual target. */
export function isUntouched({ state, revision, form, assets }: Draft): boolean {
  return state === 'editing' && revision === 1 && !form.title && lacksTarget(form) && assets.length === 0;
}

/** Nobody has chosen yet where and when the product is listed. The usual day stays when the seller unticks all stores. */
export function lacksTarget(form: DraftForm): boolean {
  return !form.publish_date && targetStores(form).length === 0;
}

/** The stores that have the last published product, as far as they can still be chosen. */
function usualStores(drafts: readonly DraftSummary[], stores: readonly StoreRecord[]): string[] {
  const published = drafts.flatMap(({ publication }) =>
    publication?.published_in.length ? publication : [],
  );
  const [last] = published.toSorted((one, other) => other.published_at.localeCompare(one.published_at));
  return stores
    .filter(storeEnabled)
    .filter(store => [storeCode(store), storeName(store)].some(name => last?.published_in.includes(name)))
    .map(({ record_id }) => record_id);
}

/** The day on which a listing is published: today, unless the seller has chosen a later one. */
export function publishDay({ publish_date = '' }: DraftForm, today = localDay(new Date())): string {
  return publish_date < today ? today : publish_date;
}

/** The listing as the seller sees it: a day that is missing or over is today, also before that is saved. */
export function withPublishDay(draft: Draft): Draft {
  const publish_date = publishDay(draft.form);
  if (draft.state !== 'editing' || publish_date === draft.form.publish_date) return draft;
  return { ...draft, form: { ...draft.form, publish_date } };
}
