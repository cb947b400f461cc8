/*
 * Turns a product's facts, SKUs and adopted selling points into the text of one detail image.
 * `detailText` refuses facts that share an id and then hands the data to the function that `TEXTS`
 * holds for the type. That function returns the lines of the image with the ids of the facts
 * behind them, or throws a `NeedsReviewError` that tells the seller what to fill in. Text that is
 * too long is refused, not cut, so an image can't show half a statement.
 */
import type {
  DetailRow,
  DetailType,
  FactStructure,
  ImageFact,
  PlanningSource,
  SellingPoint,
} from '../../../contract/images/planned-image.ts';
import { LONGEST_UNIT } from '../../../contract/limits.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { factText, generalFacts } from '../../../contract/products/confirmed-facts.ts';
import { says } from '../../../contract/products/fact-pieces.ts';
import { NeedsReviewError } from '../needs-review.ts';

/** What detail images are made from. */
export interface DetailData {
  facts?: ImageFact[];
  skus?: DraftSku[];
  sources?: PlanningSource[];
  /** Without any list, the fact "特点" tells what speaks for the product. */
  selling_points?: Pick<SellingPoint, 'text' | 'fact_ids'>[];
}

/** The text of a detail image under its headline, with the facts that it comes from. */
export interface DetailText {
  body: string;
  /**
   * Empty for D5, whose text comes from SKUs and not from facts.
   */
  fact_ids: string[];
  /**
   * D4 passes on the structure of its fact, and D5 gives one row per SKU. The other types leave it
   * out.
   */
  structured?: FactStructure | { rows: DetailRow[] };
  selected_points?: Pick<SellingPoint, 'text' | 'fact_ids'>[];
}

/** A template has room for this many characters in one text, and for this many steps. */
export const LONGEST_TEXT = 200;
const MOST_STEPS = 20;

/** The text of each kind of detail image. Refuses when the product's data don't have it. */
const TEXTS: Record<DetailType, (data: DetailData & { facts: ImageFact[] }) => DetailText> = {
  D1: ({ facts }) => factsText(facts, ['商品名称']),
  // An empty list is not the same as no list: `[]` is refused in `sellingPointsText`, while
  // `undefined` falls back to the fact "特点".
  D2: ({ facts, selling_points }) =>
    selling_points ? sellingPointsText(facts, selling_points) : factsText(facts, ['特点']),
  D3: ({ facts }) => factsText(facts, ['用途']),
  D4: ({ facts }) => closeUpText(facts),
  D5: ({ skus }) => specificationsText(skus),
  D6: ({ facts }) => stepsText(facts),
  D7: ({ facts }) => factsText(facts, ['材质']),
  // One of the two fields is enough. With both, the package list comes first, whatever the order
  // of the facts.
  D8: ({ facts }) => factsText(facts, ['包装清单', '售后']),
};

export function detailText(type: DetailType, data: DetailData): DetailText {
  const facts = generalFacts(data);
  const ids = facts.map(({ id }) => id);
  // Finds the first id that already stood earlier: for a, b, a the last one has index 2, but
  // `indexOf` gives 0. With doubled ids, `fact_ids` would no longer point to one fact.
  const doubled = ids.find((id, index) => ids.indexOf(id) < index);
  if (doubled !== undefined)
    throw needsReview('fact_id_not_unique', '有两条商品事实重复，请移除其中一条', { fact_id: doubled });
  // `facts` comes after the spread, so that it replaces the unfiltered list in `data`.
  return TEXTS[type]({ ...data, facts });
}

export function needsReview(reason: string, message: string, details?: object): NeedsReviewError {
  return new NeedsReviewError(`详情需要核对：${message}`, reason, { message, ...details });
}

/** The facts about parts of the product that photos show. */
export function closeUpFacts(facts: ImageFact[]): (ImageFact & { structured: FactStructure })[] {
  // A close-up needs the structure as well as the text, so a fact with text alone is left out here
  // and `closeUpText` doesn't count it.
  return facts.filter(
    (fact): fact is ImageFact & { structured: FactStructure } =>
      (fact.type === 'product_detail' || fact.field === '商品细节') &&
      fitsTemplate(lineOf(fact)) &&
      isRecord(fact.structured),
  );
}

export function fitsTemplate(text: string): boolean {
  // 200 characters still fit, 201 don't. Empty text counts as not fitting, which lets callers
  // check both with one call.
  return text !== '' && text.length <= LONGEST_TEXT;
}

/** All that a fact says, as one text on an image. */
export function lineOf({ value }: ImageFact): string {
  return factText(value, '、');
}

function factsText(facts: ImageFact[], fields: string[]): DetailText {
  // Fields without a fact drop out. Only when none is left is the image refused.
  const found = fields.flatMap(field => fieldFact(facts, field) ?? []);
  // The inner quotes complete the outer ones in `missingFact`: two fields read “包装清单”或“售后”.
  if (found.length === 0) throw missingFact(fields.join('”或“'));
  const texts = found.map(lineOf);
  // The limit holds for each fact and not for the whole body, so two facts of 200 characters each
  // pass as two lines.
  const long = found.find((_, index) => !fitsTemplate(texts[index] ?? ''));
  if (long) throw tooLong(`“${long.field}”`);
  return { body: texts.join('\n'), fact_ids: found.map(({ id }) => id) };
}

function fieldFact(facts: ImageFact[], field: string): ImageFact | undefined {
  // Takes the first fact of the field that has any text. Further facts of the same field don't
  // reach the image.
  return facts.find(fact => fact.field === field && factText(fact.value) !== '');
}

function tooLong(what: string): NeedsReviewError {
  return needsReview('text_too_long', `${what}超过 ${LONGEST_TEXT} 字，图上放不下，请写短一些`);
}

function missingFact(field: string): NeedsReviewError {
  return needsReview('missing_confirmed_field', `请在“商品事实”里填写并确认“${field}”`, { field });
}

function sellingPointsText(
  facts: ImageFact[],
  points: Pick<SellingPoint, 'text' | 'fact_ids'>[],
): DetailText {
  if (points.length === 0) throw needsReview('selling_points_missing', '还没有已采用的卖点，请先采用卖点');
  const selected_points = points.map(({ text, fact_ids }) => {
    // When `fact_ids` is not a list, nothing is found, and the next check refuses the point before
    // it gets to `new Set`.
    const own = facts.filter(({ id }) => Array.isArray(fact_ids) && fact_ids.includes(id));
    // Every fact that the point names must still be there. The set forgives an id that is named
    // twice: a, a needs one fact, but a, x with an unknown x finds one of two and is refused.
    if (!isFilled(text) || own.length === 0 || own.length < new Set(fact_ids).size)
      throw needsReview('selling_point_invalid', `卖点“${text}”缺少已确认的商品事实，请重新选择依据`);
    if (!fitsTemplate(text.trim())) throw tooLong(`卖点“${text.slice(0, 10)}……”`);
    // One of the point's facts has to say the text itself. Being linked to a fact is not enough.
    if (!own.some(({ value }) => says(value, text.trim())))
      throw needsReview('selling_point_not_source', `卖点“${text}”与商品事实的原文不同，请按原文填写`);
    return { text: text.trim(), fact_ids };
  });
  return {
    body: selected_points.map(({ text }) => text).join('\n'),
    fact_ids: [...new Set(selected_points.flatMap(({ fact_ids }) => fact_ids))],
    selected_points,
  };
}

function closeUpText(facts: ImageFact[]): DetailText {
  const [fact, ...others] = closeUpFacts(facts);
  // The image shows exactly one detail, so none and several are both refused, with different
  // messages. Three facts give a `count` of 3, the first one plus two others.
  if (!fact || others.length > 0)
    throw needsReview(
      'detail_fact_not_unique',
      fact
        ? '已确认的商品细节不止一条，请只保留要做特写的一条'
        : `请确认一条商品细节（最多 ${LONGEST_TEXT} 字），并选择拍到它的细节照片`,
      { count: fact ? others.length + 1 : 0 },
    );
  return { body: lineOf(fact), fact_ids: [fact.id], structured: fact.structured };
}

function specificationsText(skus: DraftSku[] = []): DetailText {
  if (skus.length === 0) throw needsReview('skus_missing', '还没有SKU，请先添加SKU');
  const rows = skus.map((sku): DetailRow => {
    const specification = factText(sku.source_specification);
    const unit = factText(sku.source_unit);
    const quantity = sku.source_quantity;
    // One incomplete SKU refuses the whole table, because a table without it would look complete.
    if (!fitsTemplate(specification) || unit === '' || unit.length > LONGEST_UNIT || !isQuantity(quantity))
      throw needsReview(
        'sku_row_invalid',
        `请为每个SKU填写规格、数量（整数）和单位（最多 ${LONGEST_UNIT} 个字）`,
        { sku_id: sku.id },
      );
    return { sku_id: sku.id, specification, quantity, unit };
  });
  if (new Set(rows.map(({ sku_id }) => sku_id)).size < rows.length)
    throw needsReview('sku_id_not_unique', '有两个SKU重复，请删除其中一个');
  // A row reads like “宽4.5cm 6卷”.
  const lines = rows.map(({ specification, quantity, unit }) => `${specification} ${quantity}${unit}`);
  return { body: lines.join('\n'), fact_ids: [], structured: { rows } };
}

function isQuantity(value: unknown): value is number {
  // Refuses 0, fractions and numbers in text form such as "6", since `isSafeInteger` doesn't
  // convert.
  return Number.isSafeInteger(value) && Number(value) >= 1;
}

function stepsText(facts: ImageFact[]): DetailText {
  const fact = fieldFact(facts, '使用步骤');
  if (!fact) throw missingFact('使用步骤');
  const steps = stepsOf(fact.value);
  // An empty step also fails `fitsTemplate`, so a list with a gap is refused instead of being
  // closed up.
  if (steps.length === 0 || steps.length > MOST_STEPS || !steps.every(fitsTemplate))
    throw needsReview(
      'steps_invalid',
      `使用步骤请每行写一步，最多 ${MOST_STEPS} 步，每步不超过 ${LONGEST_TEXT} 字`,
      { fact_id: fact.id },
    );
  return { body: steps.join('\n'), fact_ids: [fact.id] };
}

/** The steps of a list, of a list's JSON text, or of a text with a line for each. Only the seller knows where a step ends. */
function stepsOf(value: unknown): string[] {
  // A text that is not JSON gives `undefined` and is split into lines. A text like "12" is valid
  // JSON but no list, and so yields no steps.
  const steps = typeof value === 'string' ? (parsed(value) ?? linesOf(value)) : value;
  return Array.isArray(steps) ? steps.map(step => factText(step)) : [];
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function linesOf(text: string): string[] {
  // Spaces around line breaks and blank lines between steps disappear with the split.
  const lines = text.trim().split(/\s*[\r\n]+\s*/);
  // A single line may hold several steps in a row, so it counts as none and the seller is asked
  // for one step per line.
  return lines.length > 1 ? lines : [];
}
