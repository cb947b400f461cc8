import { type Draft, targetStores } from '../../contract/drafts.ts';
import { normalizeStoreCode, type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import type { Question } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';

/**
 * Asked when a chosen store has another listing with the same title, such as the one that this is a copy of. Sellers who want to
 * correct a price would get the product twice.
 */
export async function questionAboutTwin(
  { id, form }: Draft,
  stores: StoreRecord[] | null,
): Promise<Question | undefined> {
  const title = form.title?.trim();
  const records = await invokeInBackground('builder.list');
  const twins = records.filter(record => record.id !== id && record.title.trim() === title);
  const taken = twins.flatMap(({ publication }) => publication?.published_in ?? []).map(normalizeStoreCode);
  const chosen = stores?.filter(({ record_id }) => targetStores(form).includes(record_id)) ?? [];
  const names = chosen.map(shortStoreName).filter(name => taken.includes(name));
  if (names.length === 0) return undefined;
  return {
    title: `${names.join('、')} 已经有这个商品`,
    content: '再上架，店铺里会多出一个同名商品。只想改价格或资料，请到店铺后台修改。',
    okText: '再上架一个',
    cancelText: '返回',
  };
}
