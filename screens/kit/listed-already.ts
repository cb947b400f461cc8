import {
  type Draft,
  type DraftSummary,
  type Publication,
  targetStores,
} from '../../contract/listings/drafts.ts';
import { normalizeStoreCode, type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import type { Question } from './actions/index.ts';
import { invokeInBackground } from './command.ts';
import { READ_LIMIT } from './time-limit.ts';

/** A listing that is about to be published. */
export interface Placement {
  /** The draft's own. */
  code: string;
  title: string;
  /** The short names of the stores that are to get it. */
  stores: readonly string[];
}

/** The same question for the open draft, about the stores that don't have it yet. */
export function questionAboutTwin(
  { code, form, publication }: Draft,
  stores: StoreRecord[] | null,
): Promise<Question | undefined> {
  const own = publication?.published_in?.map(normalizeStoreCode) ?? [];
  const chosen = stores?.filter(({ record_id }) => targetStores(form).includes(record_id)) ?? [];
  const names = chosen.map(shortStoreName).filter(name => !own.includes(name));
  return questionAboutTwins([{ code, title: form.title ?? '', stores: names }]);
}

/**
 * Asked when a store would have two listings with the same title, such as one and its copy. Sellers who want to correct a price
 * would get the product twice.
 */
export async function questionAboutTwins(chosen: readonly Placement[]): Promise<Question | undefined> {
  const records = await invokeInBackground('builder.list', {}, READ_LIMIT);
  const titled = chosen.filter(({ title }) => title.trim() !== '');
  const found = [...Map.groupBy(titled, ({ title }) => title.trim())].map(([title, same]) => {
    const twins = records.filter(record => record.title.trim() === title);
    const has = storesWithTwin(same, twins, 'published_in');
    const may = storesWithTwin(same, twins, 'unclear_in').filter(store => !has.includes(store));
    const all = same.flatMap(({ stores }) => stores);
    const twice = [...new Set(all.filter((store, index) => all.indexOf(store) !== index))];
    return { name: chosen.length === 1 ? '这个商品' : `“${title}”`, has, may, twice };
  });
  const lines = found.flatMap(({ name, has, may, twice }) => [
    ...(has.length > 0 ? [`${has.join('、')} 已经有${name}`] : []),
    ...(may.length > 0 ? [`${may.join('、')} 可能已经有${name}`] : []),
    ...(twice.length > 0 ? [`${twice.join('、')} 会重复上架${name}`] : []),
  ]);
  const [first] = lines;
  if (!first) return undefined;
  const advice = [
    found.some(({ may }) => may.length > 0) && '请先到店铺后台核对。',
    '继续上架，店铺里会多出同名商品。',
    found.some(({ has }) => has.length > 0) && '只想改价格或资料，请到店铺后台修改。',
  ];
  return {
    title: lines.length === 1 ? first : '有店铺会多出同名商品',
    content: [...(lines.length === 1 ? [] : lines), advice.filter(Boolean).join('')].join('\n'),
    okText: '再上架一个',
    cancelText: '返回',
  };
}

function storesWithTwin(
  chosen: readonly Placement[],
  listed: readonly DraftSummary[],
  where: keyof Pick<Publication, 'published_in' | 'unclear_in'>,
): string[] {
  const found = chosen.flatMap(({ code, stores }) => {
    const others = listed.filter(record => record.code !== code);
    const taken = others.flatMap(({ publication }) => publication?.[where] ?? []).map(normalizeStoreCode);
    return stores.filter(store => taken.includes(store));
  });
  return [...new Set(found)];
}
