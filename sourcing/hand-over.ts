import type { DraftSku } from '../contract/drafts.ts';
import type { ProductView } from '../contract/listing-jobs.ts';
import { attributeName, brandOf, isBrand, isQualification } from '../contract/offer-claims.ts';
import type { OfferExtract } from '../contract/offers.ts';
import type { PreparationRecord } from '../contract/preparation.ts';
import type { SkuCopyPreview } from '../contract/sku-copy.ts';
import type { SourcingPreview, TemplateRow } from '../contract/sourcing-preview.ts';
import type { TemplateOrder } from '../contract/sourcing-records.ts';
import { refuse } from '../platform/refusal.ts';
import { type CopiedDraft, create as createSkuCopy } from '../workbench/sources/sop-sku-copy/index.ts';
import { withoutNotes } from './spec-texts.ts';

/** Of a product's name, in characters. */
const LONGEST_NAME = 60;

const PRODUCT_NAME = /^(?:产品名|品名|商品名称?|产品名称)$/;

/** What suppliers tell other traders. In a listing it would mislead, or make no sense. */
const FOR_TRADERS = new RegExp(
  [
    '下游|渠道|销售|跨境|贸易|外贸|进口|可授权|代理|加盟|供应商|经销商|生产商|厂家|厂商|联系|关键词|图文来源|实拍',
    '定制|贴牌|代加工|加工方式|来样|来图|打样|样品|logo|吊牌|商标|版权|专利|质检|特产|上市|售后',
    '货号|款号|产品编号|条形?码|海关|订货|货源|现货|库存|代发|出货|发货|供货|交货|物流|快递|运费|装箱|箱规|[每整]箱',
    '起订|起批|混批|发票|报价|付款|交易|价格|价$|单位$',
  ].join('|'),
  'i',
);

/** Suppliers have several names for what the marketplace asks in every category. */
const USUAL_NAMES = {
  材质: /^(?:(?:主要?|商品|产品)?材[质料]|面料(?:名称|材质)?)$/,
  产地: /^(?:原|商品|产品)产地$/,
};
/** Of clothes, many suppliers tell only this. Of cosmetics and food, the same name means something else. */
const COMPOSITION = /^(?:主?面料)?成分$/;
const FIBRE = /[棉纶]|聚酯|亚麻|羊[毛绒]|蚕丝|粘[胶纤]|莫代尔/;

/** The same in titles, where one often follows the other. */
const SELLING_TERMS = new RegExp(
  [
    '(?:源头工厂|(?:源头)?厂家|厂价|工厂(?=直|现货|批发))(?:直[销供发批营]|供应)?',
    '现货(?:[秒速直]发|供应)?|^供应',
    '批发(?:价|市场)?(?:直销)?|(?:地摊|一手)?货源|清仓(?:处理)?|量大从优|包邮|可?开(?:发票|票)|招(?:代理|商)',
    '(?:支持|可)?(?:(?:一件)?代发|混批)',
    '(?:支持|可|来图|来样|加工)+定制(?:logo)?|定制logo|logo定制|(?<![a-z])(?:(?:oem|odm)/?)+(?:代加工|贴牌)?|代加工|贴牌',
    '(?:跨境|外贸|亚马逊)+(?:电商|专供|热[销卖]|爆款|原单|尾[货单]|出口|fba)?',
    // Listings may not name other marketplaces.
    '(?:淘宝|天猫|抖音|快手)(?:同款|爆款|热[销卖])?|1688严选',
  ].join('|'),
  'gi',
);

/** A name for the new product. Titles of offers also say how the supplier sells. */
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
  const names = new Set(source.attributes.map(attributeName));
  const facts = source.attributes.map(attribute => {
    const field = usualName(attribute, names);
    const adopted = isBrand(attribute)
      ? brand_adopted
      : isQualification(attribute)
        ? qualification_adopted
        : !FOR_TRADERS.test(field) && !PRODUCT_NAME.test(field) && !differing.has(specName(field));
    return { field, value: attribute.value.trim(), adopted: adopted && attribute.value.trim() !== '' };
  });
  return { brand: brandOf(source)?.value.trim() ?? '', brand_adopted, facts };
}

/** `names` are those of all attributes. What already has the usual name is told more exactly there. */
function usualName(attribute: OfferExtract['attributes'][number], names: Set<string>): string {
  const name = attributeName(attribute);
  const isFabric = COMPOSITION.test(name) && FIBRE.test(attribute.value);
  if (isFabric && ![...names].some(other => USUAL_NAMES.材质.test(other))) return '材质';
  const found = Object.entries(USUAL_NAMES).find(([, others]) => others.test(name));
  return found && !names.has(found[0]) ? found[0] : name;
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
