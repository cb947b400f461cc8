import { localDay } from '../../contract/days.ts';
import { LOW_PRICE, MOST_SKUS } from '../../contract/limits.ts';
import {
  categoryNames,
  type Draft,
  type DraftAsset,
  type DraftForm,
  type ReviewItem,
  storeOffer,
} from '../../contract/listings/drafts.ts';
import { typedTitle } from '../../contract/listings/emoji-and-length.ts';
import { isPrice } from '../../contract/money.ts';
import { ATTRIBUTE_MISSING, missingCategories } from '../../contract/readiness/attributes.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import { usableImages } from '../../contract/readiness/image-categories.ts';
import { isValidPublishDate } from '../../contract/readiness/index.ts';
import {
  emptySpecs,
  missingSpecNames,
  priceFault,
  SKU_FAULTS,
  skuTitle,
  unfitSpecs,
  valuesKey,
} from '../../contract/readiness/skus.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import { storeEnabled, storeName } from '../../contract/stores.ts';
import { now } from '../clock.ts';
import type { Sidecar } from '../sidecar.ts';
import { readStore, type Store } from '../stores.ts';
import { isCategory } from './category-rules.ts';
import { attributeFields } from './required-attributes.ts';

/** Of those with the same code. */
const SKUS_NAMED = 3;

/** An error that has to be corrected before the draft is published, or a warning that the seller can approve. */
export interface Fault extends ReviewItem {
  kind: 'error' | 'duplicate_code' | 'low_price';
  /** The store that requires it, when other stores may not. */
  demanded_by?: string;
}

export interface Scope {
  /** The draft is checked with this store's values and rules. */
  store: string | undefined;
  /** The product has its record. Neither a day that is over by now nor a SKU without stock can be changed any more. */
  isCreated?: boolean;
}

export function faultsOf(
  draft: Pick<Draft, 'form' | 'assets'>,
  sidecar: Sidecar,
  { store: id, isCreated = false }: Scope,
): Fault[] {
  const store = id ? readStore(sidecar.records, id) : undefined;
  const earliest = isCreated ? '' : localDay(now(sidecar));
  return [
    ...storeFaults(id, store),
    ...productFaults(draft, earliest, sidecar),
    ...attributeFaults(draft.form, store),
    ...skuFaults(draft, store, isCreated),
    ...sharedCodes(draft.form),
  ];
}

/** The result of a check, as texts for the seller. */
export interface Findings {
  errors: string[];
  /** Warnings that the seller may approve. */
  duplicateCodes: string[];
  lowPrices: string[];
}

/** Puts the faults of all stores together. Each item of the list holds the faults for one store. */
export function findingsOf(faults: Fault[][]): Findings {
  const texts = (kind: Fault['kind']) => {
    // Most faults are the same in every store, and are listed once.
    const found = Map.groupBy(
      faults.flat().filter(fault => fault.kind === kind),
      faultText,
    );
    return [...found].map(([text, same]) =>
      same.length < faults.length ? text + requiredByText(same) : text,
    );
  };
  return { errors: texts('error'), duplicateCodes: texts('duplicate_code'), lowPrices: texts('low_price') };
}

/** Must not contain the word "店铺": the page would then show the fault at the target stores. */
function requiredByText(faults: Fault[]): string {
  const names = faults.flatMap(({ demanded_by }) => (demanded_by ? `“${demanded_by}”` : []));
  return names.length > 0 ? `（${names.join('、')}要求）` : '';
}

/** The fault as one line of a list. Some reasons name their field themselves. */
export function faultText({ affected_field, reason }: Fault): string {
  return reason.includes(affected_field) ? reason : `${affected_field}：${reason}`;
}

function storeFaults(id: string | undefined, store: Store | undefined): Fault[] {
  if (!id) return [error('目标店铺', '没有选择', '选择要上架的店铺')];
  if (!store) return [error('目标店铺', '有店铺已不在店铺列表中', '重新打开这个商品，去掉这家店铺')];
  if (storeEnabled(store)) return [];
  return [error('目标店铺', '已停用', '启用这家店铺，或不选它', `店铺“${storeName(store)}”`)];
}

function productFaults(
  { form, assets }: Pick<Draft, 'form' | 'assets'>,
  earliest: string,
  { categories }: Sidecar,
): Fault[] {
  const faults: Fault[] = [];
  const { publish_date = '', skus = [] } = form;
  const title = trimmed(form.title);
  const badTitle = refusalOf(typedTitle, title);
  if (!title) faults.push(error('商品标题', '没有填写', '填写商品标题'));
  if (badTitle) faults.push(error('商品标题', badTitle, '修改商品标题'));
  if (isBlank(publish_date)) faults.push(error('发布日期', '没有填写', '选择发布日期'));
  else if (!isValidPublishDate(publish_date)) faults.push(error('发布日期', '没有这一天', '选择发布日期'));
  else if (publish_date < earliest)
    faults.push(error('发布日期', `${publish_date} 已经过去`, '选择今天或以后的日期'));
  const category = categoryNames(form);
  const missing = missingCategories(form);
  for (const { message } of missing) faults.push(error('类目', message, '选择到第三级类目'));
  if (missing.length === 0 && !isCategory(category, categories))
    faults.push(error('商品类目', `没有“${category.join(' → ')}”`, '重新选择类目'));
  if (!assets.some(({ category }) => category === 'main'))
    faults.push(error('主图', '缺少主图', '上传至少一张主图'));
  faults.push(...qualificationFaults(form, assets));
  if (skus.length === 0) faults.push(error('SKU', '没有填写', '添加至少一个SKU'));
  if (skus.length > MOST_SKUS)
    faults.push(
      error('SKU', `最多 ${MOST_SKUS} 个，现在有 ${skus.length} 个`, '删除多余的SKU，或分成多个商品'),
    );
  for (const name of missingSpecNames(form)) faults.push(error(name, '没有选择', '选择规格名称'));
  return faults;
}

function qualificationFaults({ qualifications = [] }: DraftForm, assets: DraftAsset[]): Fault[] {
  const images = usableImages({ assets });
  return qualifications.flatMap(({ name, image }, index) => {
    // A row that was left empty is no fault.
    if (images.has(image) || (isBlank(name) && isBlank(image))) return [];
    const place = `资质“${trimmed(name) || index + 1}”`;
    return error('商品资质', '没有可用的图片', '选择资质图片，或删除这项资质', place);
  });
}

function attributeFaults({ attributes = [] }: DraftForm, store: Store | undefined): Fault[] {
  const filled = new Set(attributes.filter(({ value }) => !isBlank(value)).map(({ name }) => trimmed(name)));
  return attributeFields(store)
    .filter(({ name, required }) => required && !filled.has(name))
    .map(({ name }) => ({
      ...error('商品属性', ATTRIBUTE_MISSING, `填写“${name}”`, `属性“${name}”`),
      demanded_by: store && storeName(store),
    }));
}

function skuFaults(
  { form, assets }: Pick<Draft, 'form' | 'assets'>,
  store: Store | undefined,
  isCreated: boolean,
): Fault[] {
  const { skus = [] } = form;
  const images = usableImages({ assets });
  const sameValues = Map.groupBy(skus, valuesKey);
  const emptyIn = emptySpecs(form);
  return skus.flatMap((sku, index) => {
    const faults: Fault[] = [];
    const name = skuTitle(sku, index);
    const own = store && form.store_overrides?.[store.record_id]?.[sku.id];
    const { price, stock } = storeOffer(sku, form, store?.record_id ?? '');
    /** Names the store when the wrong value is the store's own, not the SKU's. */
    const place = (value: unknown) =>
      value === undefined || !store ? name : `${name}在“${storeName(store)}”`;

    for (const { fault } of emptyIn(sku)) faults.push(error('SKU规格', fault, '填写规格文字', name));
    for (const { fault } of unfitSpecs(sku)) faults.push(error('SKU规格', fault, '修改规格文字', name));
    if (sameValues.get(valuesKey(sku))?.length !== 1)
      faults.push(error('SKU规格', SKU_FAULTS.repeated, '修改或删除其中一个', name));

    if (!isPrice(price)) faults.push(error('SKU价格', priceFault(price), '填写价格', place(own?.price)));
    else if (price < LOW_PRICE)
      faults.push({
        ...error('SKU价格', SKU_FAULTS.lowPrice(price), '核对价格', place(own?.price)),
        kind: 'low_price',
      });
    if (!Number.isSafeInteger(stock) || stock < 0)
      faults.push(error('SKU库存', '库存必须是整数，不能小于 0', '填写库存', place(own?.stock)));
    // A single store may have none left.
    if (stock === 0 && own?.stock !== 0 && !isCreated)
      faults.push(error('SKU库存', SKU_FAULTS.noStock, '补库存或移除', name));
    if (!images.has(sku.image)) faults.push(error('SKU图片', SKU_FAULTS.image, '选择或上传图片', name));
    return faults;
  });
}

function sharedCodes({ skus = [] }: DraftForm): Fault[] {
  const sameCode = Map.groupBy(skus, ({ code }) => trimmed(code));
  return [...sameCode].flatMap(([code, same]) => {
    if (!code || same.length === 1) return [];
    const names = same.slice(0, SKUS_NAMED).map(sku => `“${skuLabel(sku)}”`);
    const more = same.length > SKUS_NAMED ? `等 ${same.length} 个SKU` : '';
    const reason = `重复用于${names.join('、')}${more}`;
    return { ...error('SKU编码', reason, '核对编码', `SKU编码“${code}”`), kind: 'duplicate_code' };
  });
}

function error(field_label: string, reason: string, suggestion: string, affected_field = field_label): Fault {
  return { kind: 'error', field_label, affected_field, reason, suggestion };
}

/** The reason for which a rule for typed texts refuses a stored text. */
function refusalOf(rule: (text: string) => string, text: string): string | undefined {
  try {
    rule(text);
  } catch (refusal) {
    return (refusal as Error).message;
  }
}

function isBlank(value: unknown): boolean {
  return trimmed(value) === '';
}
