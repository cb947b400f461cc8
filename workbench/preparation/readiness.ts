/*
 * Collects what still stands between a product and its production or publication. Helpers turn the
 * preparation and the draft into points, each with a flag that tells whether it is open, and
 * `readinessIssues` keeps the open ones in the order in which they were built. Publishing adds
 * stricter demands, such as stock above 0 and results that still hold. `currentMatrix` decides
 * whether the source of the SKUs is still the chosen one, both for the points here and for the
 * publishing gate.
 */
import { TITLE_LENGTH } from '../../contract/limits.ts';
import { targetStores } from '../../contract/listings/drafts.ts';
import { typedSpecValue } from '../../contract/listings/emoji-and-length.ts';
import { money } from '../../contract/money.ts';
import { PRODUCTION_MODULES } from '../../contract/products/orders.ts';
import { keepsImages } from '../../contract/products/plan.ts';
import type { PreparationRecord, ReadinessIssue } from '../../contract/products/preparation.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import { builderFieldIssues } from '../../contract/readiness/index.ts';
import { SKU_FAULTS, skuTitle, valuesKey } from '../../contract/readiness/skus.ts';
import type { SkuMatrix } from '../../contract/skus/skus-from-tables.ts';
import { same } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { holds, type InputDigests, inputDigests } from './outdated-results.ts';
import { currentRules } from './product-basics/category-rules.ts';
import { currentQualification, qualificationIssue } from './product-basics/certificates.ts';
import { optionSignature } from './product-basics/lapsed-store-check.ts';
import type { Preparation, ProductDraft, ProductJob } from './record.ts';
import { priceFaults } from './skus/missing-table-prices.ts';
import { isOutdated } from './skus/table-file.ts';

/** Something to settle, and whether it still is. */
type Point = [open: boolean, field: string, message: string];

export const SOURCE_CHANGED = '来源选择或映射变化，请重新核对并应用SKU候选';
const NOT_MADE = '当前资料版本尚无已验收成果或Builder成果已变化';
/**
 * Added to the message about missing image results only when the draft already has main and detail
 * images, so there is something to keep.
 */
const OWN_IMAGES = '要使用自己的图片，请选择不制作AI图片，再重新采用方案';

/** What has to be settled before the product's images, title and SKUs are made; with `strict`, before it is published. */
export function readinessIssues(
  job: ProductJob,
  draft: ProductDraft,
  strict = false,
  digestOf = inputDigests(job, draft),
): ReadinessIssue[] {
  const { preparation } = job;
  const { form } = draft;
  const points = [
    ...productPoints(preparation, form),
    ...attributePoints(preparation, draft),
    ...skuSourcePoints(preparation, form),
    ...skuPoints(form, strict),
    ...(strict ? listingPoints(preparation, draft, digestOf) : []),
  ];
  return points.filter(([open]) => open).map(([, field, message]) => ({ field, message }));
}

/** The source of the SKUs, as long as it is the one that the seller has chosen last. */
export function currentMatrix({
  matrix,
  workflow,
  attachments = [],
}: PreparationRecord): SkuMatrix | undefined {
  // A matrix without `version` counts as none, just like one whose table is outdated.
  if (!matrix || !('version' in matrix) || isOutdated(attachments, matrix.source_attachment_id))
    return undefined;
  const { spu_codes, snapshot, mapping } = workflow ?? {};
  // All three have to agree. A matrix from table `t1` is dropped as soon as the workflow names
  // `t2`, and without a workflow there is nothing for it to agree with.
  const used = [matrix.spu_codes, matrix.source_attachment_id, matrix.mapping];
  return same(used, [spu_codes, snapshot, mapping]) ? matrix : undefined;
}

function isPriced(price: unknown): boolean {
  try {
    // A price that `money` throws on counts as not priced, and so does 0.
    return money(price) > 0;
  } catch {
    return false;
  }
}

function productPoints(preparation: Preparation, form: ProductDraft['form']): Point[] {
  const { name, source, direction, facts, options } = preparation;
  // `every` is true for an empty list, so the point below asks separately for at least one fact.
  const isSupported = facts.every(fact => fact.field && fact.source && fact.status === 'confirmed');
  // The signature binds the check to the form: when a value that goes into it changes, the options
  // have to be checked again.
  const isVerified =
    options.verified && options.source && options.checked_at && options.signature === optionSignature(form);
  // Undefined means no issue. The empty message that then fills the point is never shown, since
  // closed points are dropped.
  const certificate = qualificationIssue(preparation, form);
  return [
    [!name && !source, 'name', '补充商品名称或来源'],
    // Only this store is checked. The listing may go to others as well, but not to those alone.
    [!form.store_id || targetStores(form)[0] !== form.store_id, 'store_id', '选择真实目标店铺'],
    [!direction.trim(), 'direction', '请写一句话，说明这个商品主打什么'],
    [facts.length === 0 || !isSupported, 'facts', '事实缺少依据或仍待确认/冲突'],
    [!isVerified, 'options', '请核对店铺要求'],
    [!form.category1 || !form.category2 || !form.spec1, 'category', '请选择三级类目和规格一名称'],
    [!form.spec2 && form.skus.some(sku => trimmed(sku.value2)), 'category', 'SKU有规格二，请选择规格二名称'],
    [certificate !== undefined, 'qualification', certificate ?? ''],
  ];
}

/** The attributes that the marketplace demands, as far as its rules are known. */
function attributePoints(preparation: Preparation, draft: ProductDraft): Point[] {
  const { issues } = builderFieldIssues(draft, currentRules(preparation, draft));
  // Issues of another kind become closed points, so they don't reach the caller.
  return issues.map(({ kind, message }) => [kind === '缺失', 'attributes', message]);
}

function skuSourcePoints(preparation: Preparation, { skus }: ProductDraft['form']): Point[] {
  const { pricing } = preparation;
  const isSourced = pricing.mode === 'source_plus';
  const errors = isSourced ? priceFaults(skus) : [];
  return [
    [skus.length === 0, 'skus', '请至少添加一个SKU'],
    [isSourced && !currentMatrix(preparation), 'matrix', SOURCE_CHANGED],
    ...errors.map((error): Point => [true, 'pricing', error]),
    [!pricing.confirmed || !pricing.source, 'pricing', '确认本商品计价规则或已批准的直接售价来源'],
  ];
}

function skuPoints({ skus, spec2 }: ProductDraft['form'], strict: boolean): Point[] {
  // Grouping first lets both SKUs of a pair be reported: with two equal ones, each finds a group
  // of 2.
  const sameTexts = Map.groupBy(skus, valuesKey);
  return skus.flatMap((sku, index): Point[] => {
    const { value1, value2, price, stock, image } = sku;
    const field = `skus.${index}`;
    const name = skuTitle(sku, index);
    const fault1 = textFault(value1, '规格一没有填写');
    // Without a name for the second spec, the empty `spec2` itself is passed on as the answer, so
    // an empty `value2` is no fault.
    const fault2 = textFault(value2, spec2 && '规格二没有填写');
    const isRepeated = sameTexts.get(valuesKey(sku))?.length !== 1;
    // 0 counts as given, so it gets the message about the range and not the one about a missing
    // price. Null, undefined and an empty text count as missing.
    const hasPrice = (price ?? '') !== '';
    return [
      [fault1 !== '', `${field}.value1`, `${name}：${fault1}`],
      [fault2 !== '', `${field}.value2`, `${name}：${fault2}`],
      [trimmed(value1) !== '' && isRepeated, `${field}.value1`, `${name}：${SKU_FAULTS.repeated}`],
      [!hasPrice, `${field}.price`, '请填写SKU售价'],
      [hasPrice && !isPriced(price), `${field}.price`, '售价必须大于0且最多2位小数'],
      [!Number.isSafeInteger(stock) || stock < 0, `${field}.stock`, '库存必须是整数，不能小于 0'],
      [strict && stock === 0, `${field}.stock`, SKU_FAULTS.noStock],
      [strict && !image, `${field}.image`, '缺少SKU图片关联'],
    ];
  });
}

/** Why no store would take a text of a SKU. `missing` is the answer for an empty one. */
function textFault(text: string, missing: string): string {
  // Blanks alone count as missing and don't reach `typedSpecValue`, which rejects a text by
  // throwing. An empty answer means no fault.
  if (!trimmed(text)) return missing;
  try {
    typedSpecValue(text);
    return '';
  } catch (error) {
    return messageOf(error);
  }
}

function listingPoints(preparation: Preparation, draft: ProductDraft, digestOf: InputDigests): Point[] {
  const { form, assets } = draft;
  const lacks = (category: string) => !assets.some(asset => asset.category === category);
  const needsCertificate =
    preparation.qualification.status === 'required' && !currentQualification(preparation, form);
  // A request counts only while it still holds for this draft, so a later change of the product
  // can reopen its module.
  const made = Object.values(preparation.requests).filter(request => holds(request, draft, digestOf));
  // A plan that keeps the seller's own images waives their order, but main and detail images stay
  // required below.
  const modules = PRODUCTION_MODULES.filter(
    module => module !== 'images' || !keepsImages(preparation.operation_plan?.adopted),
  );
  // The title is counted in code points after trimming, so an emoji such as 😀 counts as 1, where
  // `length` would give 2.
  return [
    [[...form.title.trim()].length !== TITLE_LENGTH, 'title', '最终标题必须为30字，原商品短名单独保留'],
    [lacks('main'), 'main', '缺少主图'],
    [lacks('detail'), 'detail', '缺少详情图'],
    [
      needsCertificate && lacks('qualification'),
      'qualification',
      '缺少资质图片，请在商品填写页的资质图中添加',
    ],
    ...modules.map(
      (module): Point => [
        !made.some(request => request.module === module),
        module,
        module === 'images' && !lacks('main') && !lacks('detail') ? `${NOT_MADE}；${OWN_IMAGES}` : NOT_MADE,
      ],
    ),
  ];
}
