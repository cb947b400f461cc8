import type {
  AttributeRequest,
  AttributeSchema,
  PlatformRules,
  SpecOptions,
  SpecOptionsRequest,
} from '../../contract/listings/category-rules.ts';
import { storeName } from '../../contract/stores.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import type { CategoryBundle } from '../categories.ts';
import { now, unixSeconds } from '../clock.ts';
import type { Kind } from '../database.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { readStore, type Store } from '../stores.ts';
import { attributeFields, textField } from './required-attributes.ts';

export const categoryRuleCommands = {
  'builder.category_options': categoryOptions,
  'builder.category_attributes': categoryAttributes,
  'builder.spec_options': specOptions,
} satisfies Answers;

/** The time at which a store's rules for a category were last read from the marketplace, in Unix seconds. */
const READINGS: Kind<number> = { name: 'rule_readings' };

const DAY_SECONDS = 24 * 3600;
const LOCAL_SOURCE = '本机类目资料';
export const SPEC_TYPES = ['颜色分类', '规格', '数量', '尺寸', '款式'];

/** The category names of the next level. */
function categoryOptions({ parents }: { parents: string[] }, { categories }: Sidecar): string[] {
  const [first, second, third] = parents;
  if (!first) return Object.keys(categories.tree);
  const level = categories.tree[first] ?? {};
  if (!second) return Object.keys(level);
  return third ? [] : (level[second] ?? []);
}

export function isCategory(
  [first = '', second = '', third = '']: string[],
  { tree }: CategoryBundle,
): boolean {
  return tree[first]?.[second]?.includes(third) ?? false;
}

function categoryAttributes(request: AttributeRequest, sidecar: Sidecar): AttributeSchema {
  if (request.product_plan) return plannedAttributes(request, sidecar);
  if (request.read_platform) return readPlatform(request, sidecar);
  const { categories, store_id = '' } = request;
  const store = readStore(sidecar.records, store_id);
  return (store && lastReading(store, categories, sidecar)) ?? localRules(store, categories, sidecar);
}

/** For a product without a store: the marketplace's attributes, and all others that the source product has. */
function plannedAttributes(request: AttributeRequest, sidecar: Sidecar): AttributeSchema {
  const { categories, source_attributes = [] } = request;
  const schema = localRules(undefined, categories, sidecar);
  const known = new Set(schema.fields.map(({ name }) => name));
  const others = Map.groupBy(
    source_attributes.filter(({ name, value }) => name && value && !known.has(name)),
    ({ name }) => name,
  );
  const further = [...others].map(([name, rows]) =>
    textField(name, { options: [...new Set(rows.map(({ value }) => value))] }),
  );
  return {
    ...schema,
    fields: [...schema.fields, ...further],
    sources: further.length > 0 ? [...schema.sources, '来源商品'] : schema.sources,
    skip_source_check: true,
  };
}

function localRules(
  store: Store | undefined,
  categories: string[],
  { categories: bundle }: Sidecar,
): AttributeSchema {
  if (isCategory(categories, bundle))
    return { fields: attributeFields(store), sources: [LOCAL_SOURCE], warnings: [] };
  // Who hasn't chosen all levels yet is about to.
  const isChosen = categories.every(Boolean);
  const warnings = isChosen ? [`没有类目“${pathText(categories)}”，请重新选择类目`] : [];
  return { fields: [], sources: [], warnings };
}

/** Reads the rules from the marketplace. The last reading is enough for a day, unless the request forces a new one. */
function readPlatform(request: AttributeRequest, sidecar: Sidecar): PlatformRules {
  const { categories, store_id = '', force_refresh } = request;
  const { records } = sidecar;
  const store = readStore(records, store_id);
  if (!store) throw refuse('所选店铺已不在店铺列表中，请重新选择店铺', 'not_found');
  const known = force_refresh ? undefined : lastReading(store, categories, sidecar);
  if (known) return known;
  const path = platformPath(categories, sidecar.categories);
  const readAt = unixSeconds(now(sidecar));
  records.write(READINGS, readingId(store, path), readAt);
  return { ...platformRules(store, path, readAt, sidecar), category: categories, cache_status: 'fresh' };
}

function lastReading(store: Store, categories: string[], sidecar: Sidecar): PlatformRules | undefined {
  const readAt = sidecar.records.read(READINGS, readingId(store, categories));
  if (readAt === undefined || readAt + DAY_SECONDS <= unixSeconds(now(sidecar))) return undefined;
  return platformRules(store, categories, readAt, sidecar);
}

function readingId({ record_id }: Store, categories: string[]): string {
  return JSON.stringify([record_id, ...categories]);
}

function platformRules(store: Store, path: string[], readAt: number, { categories }: Sidecar): PlatformRules {
  const fields = attributeFields(store).map(field => ({ ...field, searchable: field.search }));
  return {
    fields,
    sources: [`${storeName(store)}的商品发布页`],
    warnings: [],
    platform: true,
    platform_rules: true,
    store_id: store.record_id,
    category: path,
    category_path: path,
    category_id: categoryId(path),
    category_identity_source: 'internal_catalog',
    category_name: path.at(-1) ?? '',
    source: 'store_browser',
    rule_version: categories.version,
    rules_hash: canonicalDigest({ path, fields }),
    cache_schema_version: 1,
    cache_status: 'cached',
    rule_changes: {},
    captured_at: readAt,
    fetched_at: readAt,
    expires_at: readAt + DAY_SECONDS,
    page_url: '',
    goods_id: '',
  };
}

/** The category's path on the marketplace. A category that was moved is found by its name, if the name is unique. */
export function platformPath(categories: string[], bundle: CategoryBundle): string[] {
  if (!categories.every(Boolean)) throw refuse('请先选择到第三级类目，再读取平台属性', 'no_category');
  if (isCategory(categories, bundle)) return categories;
  const leaf = categories.at(-1) ?? '';
  const [path, another] = Object.entries(bundle.tree).flatMap(([first, level]) =>
    Object.entries(level).flatMap(([second, names]) => (names.includes(leaf) ? [[first, second, leaf]] : [])),
  );
  if (path && !another) return path;
  throw refuse(`平台没有类目“${pathText(categories)}”，请重新选择类目`, 'no_category');
}

/** The marketplace's number of a category. The local catalogue has only names, so the number is made from them. */
function categoryId(path: string[]): string {
  return String(Number.parseInt(canonicalDigest(path).slice(0, 8), 16));
}

/** The page also asks before store and category are chosen. That is no error: the answer then has no names. */
function specOptions({ store_id, categories }: SpecOptionsRequest, sidecar: Sidecar): SpecOptions {
  const complete =
    isCategory(categories, sidecar.categories) && readStore(sidecar.records, store_id) !== undefined;
  const captured_at = unixSeconds(now(sidecar));
  return {
    complete,
    names: complete ? SPEC_TYPES : [],
    source: complete ? '平台商品发布页' : '选择目标店铺和第三级类目后可读取',
    source_kind: complete ? 'platform_live' : 'none',
    max_dimensions: 2,
    captured_at,
    expires_at: captured_at + DAY_SECONDS,
  };
}

function pathText(categories: string[]): string {
  return categories.join(' → ');
}
