import type { DraftSku } from '../contract/listings/drafts.ts';
import type { ProductView } from '../contract/products/listing-jobs.ts';
import type { PreparationRecord } from '../contract/products/preparation.ts';
import type { SkuCopyPreview } from '../contract/skus/texts.ts';
import { attributeName, brandOf, isBrand, isQualification } from '../contract/sourcing/offer-claims.ts';
import type { OfferExtract } from '../contract/sourcing/offers.ts';
import type { SourcingPreview, TemplateRow } from '../contract/sourcing/preview.ts';
import type { TemplateOrder } from '../contract/sourcing/records.ts';
import { refuse } from '../platform/refusal.ts';
import { type CopiedDraft, create as createSkuCopy } from '../skus/texts/sop-sku-copy/index.ts';
import { withoutNotes } from './spec-texts.ts';

/** Of a product's name, in characters. */
const LONGEST_NAME = 60;

const PRODUCT_NAME = /^(?:产品名|品名|商品名称?|产品名称)$/;

/** What suppliers tell other traders would mislead in a listing. In the plan, the seller can remove other facts. */
const FOR_TRADERS =
  /下游|销售|跨境|外贸|贸易|授权|代理|加盟|厂家|联系|定制|加工方式|logo|货号|货源|库存|[发出供订现]货|代发|起[订批]|混批|发票|价格|计量单位/i;

/** In titles, they say how the supplier sells. */
const SELLING_TERMS =
  /(?:源头)?(?:厂家|工厂(?=直|现货|批发))(?:直[销供发批营])?|现货|批发|货源|包邮|跨境|外贸|(?:支持)?(?:一件代发|定制logo|logo定制)/gi;

/** A name for the new product. */
export function initialName({ attributes, title }: Pick<OfferExtract, 'attributes' | 'title'>): string {
  const named = attributes.find(attribute => PRODUCT_NAME.test(attributeName(attribute)));
  const text = named?.value.trim() || (title ?? '');
  const name = withoutNotes(text)
    .replace(SELLING_TERMS, '')
    .replace(/【\s*】/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return shortened(name || (title ?? '').trim());
}

/** No character is cut in two. */
function shortened(text: string): string {
  return text
    .slice(0, LONGEST_NAME)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
}

/** What the template says of the product, with what the seller has confirmed. */
export function templateFacts(
  preview: Pick<SourcingPreview, 'source' | 'brand_adopted' | 'qualification_adopted'>,
): Pick<TemplateOrder, 'brand' | 'brand_adopted' | 'facts'> {
  const { source, brand_adopted, qualification_adopted } = preview;
  const differing = differingSpecs(source);
  const facts = source.attributes.map(attribute => {
    const field = attributeName(attribute);
    const adopted = isBrand(attribute)
      ? brand_adopted
      : isQualification(attribute)
        ? qualification_adopted
        : !FOR_TRADERS.test(field) && !PRODUCT_NAME.test(field) && !differing.has(specName(field));
    return { field, value: attribute.value.trim(), adopted: adopted && attribute.value.trim() !== '' };
  });
  return { brand: brandOf(source)?.value.trim() ?? '', brand_adopted, facts };
}

/**
 * The names of what the SKUs differ in, such as their colours. An attribute of that name holds for some of them only, and
 * goes on naming those that the seller has taken out.
 */
function differingSpecs({ skus }: Pick<OfferExtract, 'skus'>): Set<string> {
  const values = Map.groupBy(
    skus.flatMap(({ specs }) => specs),
    ({ name }) => specName(name ?? ''),
  );
  const names = [...values].filter(([, same]) => new Set(same.map(({ value }) => value)).size > 1);
  return new Set(names.map(([name]) => name));
}

/** “净含量(规格)” is “净含量”. */
function specName(name: string): string {
  return name.replace(/[(（].*$/, '').trim();
}

/**
 * The SKUs of a plan in the order of the rows as the seller has them now. `before` are the rows with which the plan was
 * created.
 */
export function mapBuilderSkuRows(
  { form, preparation }: Pick<ProductView, 'form' | 'preparation'>,
  rows: readonly TemplateRow[],
  before: readonly TemplateRow[] | undefined,
): DraftSku[] {
  const numbers = preparation.material_template?.skus;
  if (!form.skus || !numbers || !before || numbers.length !== before.length)
    throw refuse('原方案缺少已保存的模板行对应，请打开预览核对');
  const skus = new Map<string, DraftSku>();
  for (const [index, { row }] of numbers.entries()) {
    const [sku, another] = form.skus.filter(
      ({ source_template_row }) => String(source_template_row) === String(row),
    );
    if (another) throw refuse('原方案模板行对应不唯一，请核对原方案');
    const { row_key } = before[index] as TemplateRow;
    if (sku && skus.has(row_key)) throw refuse('原确认的 SKU 对应重复，请核对');
    if (sku) skus.set(row_key, sku);
  }
  return rows.map(({ row_key }) => {
    const sku = skus.get(row_key);
    if (!sku) throw refuse('修改后的 SKU 在原方案没有对应行，请核对原组合装或规格设置');
    skus.delete(row_key);
    return sku;
  });
}

/** Tries out whether the model's words could stand beside the texts of the SKUs, before it is paid for them. */
export function skuCopyPreflight(
  product: Pick<ProductView, 'form' | 'preparation' | 'revision'>,
  rows?: readonly TemplateRow[],
): SkuCopyPreview {
  const { skus = [] } = product.form;
  if (skus.length === 0) throw refuse('原商品方案未回读 SKU 模板，不能生成');
  if (rows && rows.length !== skus.length) throw refuse('方案里的SKU数量和货源不一致，请核对原方案');
  const wanted = skus.map(({ id, value1, value2 }, index) => {
    const row = rows?.[index];
    if (row && (row.value1 !== value1 || row.value2 !== value2))
      throw refuse(`方案里的规格“${value1}”和货源不一致，请核对原方案`);
    return { id, value1: value1.length + 2 <= 30 ? `精选${value1}` : value1, value2 };
  });
  const engine = createSkuCopy<CopiedDraft>({
    invoke: () => Promise.reject(refuse('试算不能修改方案')),
    hash: value => JSON.stringify(value),
    changed() {},
    replaces: 'words',
  });
  const { revision, preparation } = product;
  return engine.preview(
    { preparation: structuredClone(preparation) as PreparationRecord },
    { revision, form: { skus: structuredClone(skus) } },
    { rows: wanted, persist: false },
  );
}

/** What the seller should know about the photos of a generated plan; empty when there is nothing. */
export function imageReadingNotice({ preparation }: Pick<ProductView, 'preparation'>): string {
  const { proposed, image_analysis: read } = preparation.operation_plan ?? {};
  if (!proposed || Object.keys(proposed).length === 0) throw refuse('商品方案未生成，原采集资料已保留');
  if (!read) return '';
  const { total, read_source_count, status } = read;
  const areCounted = Number.isInteger(total) && Number.isInteger(read_source_count);
  if (areCounted && read_source_count < total)
    return `图片已读 ${read_source_count} 张，共 ${total} 张，未读的图片不影响方案保存`;
  return /^(?:未完成|部分完成|读取失败)$/.test(status) ? '图片没有读完，不影响方案保存' : '';
}
