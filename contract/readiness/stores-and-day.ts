/*
 * Judges where and when a draft is to be published. `chosenStores` pairs the chosen ids with the
 * loaded records, and its result feeds both `judgeTarget`, which gives one judgement for all
 * stores, and `checkStores`, which lists what each store lacks.
 */
import { isValidPublishDate } from '../days.ts';
import { type DraftForm, targetStores } from '../listings/drafts.ts';
import { type StoreRecord, storeEnabled, storeField } from '../stores.ts';
import { textsOf, trimmed } from './draft-parts.ts';
import type { CheckIssue, IssueKind, ListingReadiness } from './index.ts';
import { type Judgement, judgedBy } from './judgement.ts';

/** What a store must have, besides being enabled. */
const STORE_TERMS = ['店铺后台名称', '运费模板', '发货时效', '店铺编号'];

export interface ChosenStore {
  id: string;
  /** Missing while the store list isn't loaded, or when the store has gone from it. */
  store?: StoreRecord;
}

/**
 * Keeps the order of the ids. An id without a record stays in the list, so that its absence can be
 * reported.
 */
export function chosenStores(form: DraftForm, stores: StoreRecord[]): ChosenStore[] {
  const records = new Map(stores.map(store => [store.record_id, store]));
  const ids = targetStores({ ...form, store_ids: textsOf(form.store_ids) });
  return ids.map(id => ({ id, store: records.get(id) }));
}

export function judgeTarget({ publish_date }: DraftForm, chosen: ChosenStore[]): Judgement {
  const found: CheckIssue[] = [];
  const add = (kind: IssueKind, message: string) => found.push({ kind, target: 'target', message });
  // Drops stores without a record, so a shorter list than `chosen` means that some weren't found.
  const stores = chosen.flatMap(({ store }) => store ?? []);

  if (chosen.length === 0) add('缺失', '目标店铺：没有选择');
  if (!trimmed(publish_date)) add('缺失', '发布日期：没有填写');
  else if (!isValidPublishDate(publish_date)) add('缺失', '发布日期：没有这一天');
  // An empty state is unknown and not disabled, so it is left to the suggestion below.
  if (stores.some(store => isFilled(store, '是否启用') && !storeEnabled(store)))
    add('缺失', '目标店铺：有店铺已停用');
  // Gives at most one suggestion: incomplete settings are mentioned only once all records are
  // there.
  if (stores.length < chosen.length) add('建议', '目标店铺：有店铺的资料没有读到');
  else if (stores.some(store => ['是否启用', ...STORE_TERMS].some(key => !isFilled(store, key))))
    add('建议', '店铺配置待检查');
  return judgedBy(found);
}

/**
 * An unknown state is reported like a disabled one here, ahead of the missing terms.
 */
export function checkStores(chosen: ChosenStore[]): ListingReadiness['storeChecks'] {
  return chosen.map(({ id, store }) => {
    if (!store) return { id, missing: ['店铺配置未加载'] };
    const missing = STORE_TERMS.filter(key => !isFilled(store, key));
    return { id, missing: storeEnabled(store) ? missing : ['店铺未启用或启用状态未知', ...missing] };
  });
}

function isFilled(store: StoreRecord, key: string): boolean {
  return trimmed(storeField(store, key)) !== '';
}
