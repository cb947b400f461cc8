/*
 * Finds forbidden words in the texts of a plan. ruleHits cleans the word lists, collects the texts
 * with their places and searches each for every word; hits on words of the advertising law block,
 * the others warn. A hit's id is a digest of its place, kind, word and full text, so the same
 * finding keeps its id between runs and gets a new one when the text changes. blockingRuleHits
 * later picks from stored hits those that stop a plan.
 */
import { isWaiting } from '../../../contract/images/planned-image.ts';
import { asList, isFilled, isRecord } from '../../../contract/payload.ts';
import { skuValues } from '../../../contract/products/confirmed-facts.ts';
import {
  ADVERTISING_LAW_RULES,
  type RuleHit,
  type RuleWords,
} from '../../../contract/products/forbidden-words.ts';
import { keepsImages, type ProductPlan } from '../../../contract/products/plan.ts';
import { ADVERTISING_REGULATOR } from '../../../contract/service-addresses.ts';
import { canonicalDigest } from '../../../platform/digest.ts';

const ADVERTISING_RULE_GUIDANCE = `市场监管总局2023绝对化用语执法解读 ${ADVERTISING_REGULATOR}（结合具体语境）`;

/** In UTF-16 units. */
const LONGEST_SHOWN = 80;
const HIT_ID_LENGTH = 16;

const IMAGE_LABELS: Record<string, string> = { main: '主图', detail: '详情图', sku: 'SKU图' };

/**
 * `comparable` is the form used for searching; `word` stays as it was written, for showing and for
 * the id.
 */
type Word = Pick<RuleHit, 'word' | 'kind'> & { comparable: string };
type Scanned = Pick<RuleHit, 'field' | 'ref' | 'label'> & { value: unknown };

/** The rule words that came with a proposal. Nothing in them is trusted. */
export function ruleWords(value: unknown): RuleWords {
  // Without a record the platform's lists are empty, but the words of the law are still searched,
  // and the notice tells the seller so.
  if (!isRecord(value))
    return { banned: [], illegal: [], scope: [], notice: '没有收到平台的违禁词，只检查了广告法禁用的词' };
  // The filter must come before the trim, which only strings have. It also matters for the search,
  // as an empty word would be found in every text.
  const words = (list: unknown) =>
    asList(list)
      .filter(isFilled)
      .map(word => word.trim());
  return {
    banned: words(value.banned),
    illegal: words(value.illegal),
    scope: words(value.scope),
    notice: typeof value.notice === 'string' ? value.notice : '',
  };
}

/** What a model is told before it writes anything. */
export function lawRuleWords(): RuleWords {
  return {
    banned: [...ADVERTISING_LAW_RULES.keys()],
    illegal: [],
    scope: ['商品标题、卖点、描述和图片文案'],
    notice: '广告法禁止使用“国家级”“最高级”“最佳”等用语',
  };
}

/** The forbidden words in the texts of a plan, each once for a text. */
export function ruleHits(
  plan: ProductPlan | undefined,
  words: unknown,
  { image_only = false }: { image_only?: boolean } = {},
): RuleHit[] {
  if (!plan) return [];
  const forbidden = forbiddenWords(ruleWords(words));
  // With image_only, images are searched even if their copy repeats a SKU's text, since the SKU
  // texts aren't searched then.
  const texts = image_only ? imageTexts(plan) : allTexts(plan);
  const hits = texts.flatMap(text => hitsIn(text, forbidden));
  // Equal ids mean the same word of the same kind in the same text and place, so a word listed
  // twice leaves one hit.
  return [...new Map(hits.map(hit => [hit.id, hit])).values()];
}

/** Those that the law forbids. Only the seller can let them pass. */
export function blockingRuleHits(hits: unknown): RuleHit[] {
  // Hits come from a stored plan, so both conditions are checked again. A hit without a severity
  // still blocks if the law has its word; one marked 'blocking' for any other word doesn't.
  return (asList(hits) as RuleHit[]).filter(
    ({ word, severity }) => severity !== 'warning' && ADVERTISING_LAW_RULES.has(word.trim()),
  );
}

function forbiddenWords({ illegal, banned }: RuleWords): Word[] {
  const ofKind = (kind: RuleHit['kind'], words: Iterable<string>) =>
    Array.from(words, word => ({ word, kind, comparable: comparable(word) }));
  // A word in both lists gives two entries, and later two hits, because the kind is part of the
  // id.
  const others = [...ofKind('illegal', illegal), ...ofKind('banned', banned)];
  // Words of the law are left out of the other lists: 最佳 in `banned` gives one blocking hit, not a
  // warning beside it.
  return [
    ...ofKind('advertising_law', ADVERTISING_LAW_RULES.keys()),
    ...others.filter(({ word }) => !ADVERTISING_LAW_RULES.has(word)),
  ];
}

function allTexts(plan: ProductPlan): Scanned[] {
  const { title, selling_points = [], description, audiences = [], sku_copy = [] } = plan;
  const skuTexts = sku_copy.map((row): Scanned => {
    return { field: 'sku_copy', ref: row.id, label: 'SKU文案', value: skuValues(row) };
  });
  // The image of a SKU often shows the SKU's own text. That would be found twice.
  const known = new Set(skuTexts.map(({ value }) => value));
  // Nobody reads what stands on images that aren't made.
  const made = keepsImages(plan) ? [] : plan.images;
  // Only SKU images are compared with the SKU texts, and only an exact match is dropped: 最佳 stays
  // when the SKU says 最佳 / 大号.
  const images = { images: made?.filter(({ kind, copy }) => kind !== 'sku' || !known.has(copy)) };
  return [
    { field: 'title', ref: '', label: '标题', value: title },
    ...selling_points.map(({ text }, index): Scanned => {
      // `ref` counts from 0 and the label from 1. As `ref` goes into the id, moving a selling
      // point to another position gives its hits new ids.
      return { field: 'selling_points', ref: `${index}`, label: `卖点 ${index + 1}`, value: text };
    }),
    { field: 'description', ref: '', label: '商品描述', value: description },
    ...audiences.map((audience, index): Scanned => {
      const label = `使用场景 / 人群 ${index + 1}`;
      return { field: 'audiences', ref: `${index}`, label, value: audience.description };
    }),
    ...imageTexts(images),
    ...skuTexts,
  ];
}

function imageTexts({ images = [] }: Pick<ProductPlan, 'images'>): Scanned[] {
  // An image that waits is made only after the seller has changed it.
  const shown = images.filter(image => !isWaiting(image));
  return shown.map(({ id, kind, copy }) => {
    const label = `${IMAGE_LABELS[kind] ?? '图片'} ${id} 的文案`;
    return { field: 'images', ref: id, label, value: copy };
  });
}

function hitsIn({ value, ...place }: Scanned, forbidden: Word[]): RuleHit[] {
  if (typeof value !== 'string') return [];
  // Runs of blanks become one space, so a change in spacing alone, such as two spaces for one,
  // doesn't change the id.
  const full = value.replace(/\s+/g, ' ').trim();
  const text = full.length > LONGEST_SHOWN ? `${full.slice(0, LONGEST_SHOWN)}…` : full;
  // Searches the full text, not the shortened one, so a word beyond the first 80 units is found
  // although the hit doesn't show it.
  const searched = comparable(full);
  return forbidden
    .filter(word => searched.includes(word.comparable))
    .map(
      ({ word, kind }): RuleHit => ({
        id: canonicalDigest([place.field, place.ref, kind, word, full]).slice(0, HIT_ID_LENGTH),
        ...place,
        word,
        kind,
        severity: kind === 'advertising_law' ? 'blocking' : 'warning',
        ...(kind === 'advertising_law' &&
          ({
            ...ADVERTISING_LAW_RULES.get(word),
            rule_guidance: ADVERTISING_RULE_GUIDANCE,
          } satisfies Partial<RuleHit>)),
        text,
      }),
    );
}

/** Full-width and capital letters don't make another word. */
function comparable(text: string): string {
  // Both the words and the texts go through this, so BEST and ｂｅｓｔ both become best. Using it on
  // one side only would lose matches.
  return text.normalize('NFKC').toLowerCase();
}
