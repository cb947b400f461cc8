/*
 * Builds the prompt for an image without a design within the character limit of its service.
 * `budgetedPrompt` works out the correction first, because its length decides how much room the
 * first attempt gets. `firstAttempt` writes the fixed header, collects candidate texts in order of
 * importance, takes those that fit and records the others with a reason. A later attempt reuses
 * the stored base prompt and appends its own correction, so nothing is selected again. Settings
 * without the product get a header of their own and no candidates.
 */
import type { PromptBundle, PromptReference } from '../../../contract/images/model-prompts.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { withoutForbidden } from '../../../contract/products/forbidden-words.ts';
import { textDigest } from '../../../platform/digest.ts';
import { Refusal } from '../../../platform/refusal.ts';
import {
  factsFor,
  type PromptContext,
  photoReferences,
  skuLine,
  skuReferences,
  slotReferences,
} from './context.ts';
import { correctionFor } from './corrections.ts';
import { isSetting, STRATEGIES } from './image-kinds.ts';
import { photoLines } from './photo-instructions.ts';
import type { CopyText, PromptFact, PromptSku } from './product.ts';
import { chars, promptDigest } from './prompt-digest.ts';
import { settingPrompt } from './scene-and-background.ts';
import { VERSION } from './version.ts';

/** A text that the prompt has when there is room for it. */
interface Candidate {
  /**
   * The source of the text. Pieces of one source share it and differ in `part`.
   */
  id: string;
  /** Its place among the pieces of its source. */
  part: number;
  kind: string;
  text: string;
  use: keyof typeof USES;
}

/** What later attempts keep. */
type FirstAttempt = Omit<
  PromptBundle,
  'prompt' | 'prompt_digest' | 'orchestrator_version' | 'retry_correction' | 'provider_budget'
> & { provider_budget: Omit<PromptBundle['provider_budget'], 'final_chars'> };

interface LeftOut extends Pick<Candidate, 'id' | 'part'> {
  /**
   * One of `extreme_claim`, `sku_quantity_mismatch` and `over_budget`.
   */
  reason: string;
}

/** What the image model shall do with a text. */
const USES = {
  shown: { before: '画面上只写这些文字：', open: '“', close: '”', after: '。' },
  wish: { before: '卖家希望的主题和构图：', open: '', close: '', after: '（不因此增加文字或商品信息）。' },
  followed: { before: '画面内容可参考（不写成文字）：', open: '', close: '。', after: '' },
};

const NO_TEXT = '画面不新增文字、数字和水印。';
/** What is in the package isn't part of the product's look. */
const IDENTITY = /品牌|型号|材质|颜色|结构|包装(?!清单)|配件|Logo/i;
/**
 * Finds a number and up to four characters after it: `2个装` gives 2 and `个装`. `matchAll` needs the
 * `g` flag and works on a copy, so the shared constant keeps no position between calls.
 */
const QUANTITIES = /(\d+(?:\.\d+)?)\s*([^\d\s，。；、]{1,4})/g;
const CHINESE = /[\u3400-\u9fff]/;
/** Scenes that name a template. */
const TEMPLATE = /^[\w-]+$/;

/** The room that is kept for what a second attempt has to do better. */
const CORRECTION_CHARS = 240;
/**
 * Small limits give up a share instead of the full 240: a limit of 400 keeps 120, and from 800 on
 * it is 240.
 */
const CORRECTION_SHARE = 0.3;

/**
 * The prompt of an image that wasn't designed. It has what the model must know, and then as many texts as its service
 * has room for. A text is never cut.
 */
export function budgetedPrompt(context: PromptContext, base?: PromptBundle): PromptBundle {
  // A service without a limit gets infinity, so the comparisons below hold without a special case.
  const most = context.capability.prompt_budget?.hard_max_chars ?? Number.POSITIVE_INFINITY;
  // With a base the correction has to fit behind a text that can't shrink any more. Without one
  // whatever it says is accepted here, because the first attempt then makes room for it.
  const correction = correctionFor(context.slot, text => !base || chars(base.base_prompt + text) <= most);
  const first: FirstAttempt = base ?? firstAttempt(context, most - reservedChars(most, correction));
  const prompt = first.base_prompt + correction;
  const final_chars = chars(prompt);
  // The room reserved for a first attempt is at least as long as its correction, so this check
  // matters for a base that is kept.
  if (final_chars > most)
    throw budgetRefusal('Prompt预算不足，已有base prompt不能安全追加修正。请换一个图片渠道重新制作');
  // The base may be a full bundle with its own prompt and correction. The fields after the spread
  // replace them, so corrections don't pile up from one attempt to the next.
  return {
    ...first,
    prompt,
    prompt_digest: promptDigest(prompt, first),
    orchestrator_version: VERSION,
    retry_correction: correction,
    provider_budget: { ...first.provider_budget, final_chars },
  };
}

function reservedChars(most: number, correction: string): number {
  // Without a limit there is nothing to share, and only the correction's own length counts.
  const least = Number.isFinite(most) ? Math.min(CORRECTION_CHARS, Math.floor(CORRECTION_SHARE * most)) : 0;
  return Math.max(least, chars(correction));
}

function firstAttempt(context: PromptContext, most: number): FirstAttempt {
  const { input, strategy, bindings, sku, capability } = context;
  const isPlace = isSetting(strategy);
  // A setting shows no product, so its identity must not reach the prompt or the stored
  // constraints.
  const identity = isPlace ? [] : factsFor(context, IDENTITY);
  // A model would write what it reads here, or paint the product.
  const { candidates, filtered } = isPlace
    ? { candidates: [], filtered: [] }
    : candidatesFor(context, identity);
  // Decided before the selection, since the header must be complete before the room behind it can
  // be counted.
  const isTextless = !candidates.some(({ use }) => use === 'shown');
  const header = isPlace ? settingPrompt(context) : headerFor(context, identity, isTextless);
  // The header has what can't be left out, so there is nothing to drop and the image is refused.
  if (chars(header) > most)
    throw budgetRefusal('商品名称、规格或商品事实太长，这个图片渠道放不下。请写短一些，或换一个图片渠道');

  const { recommended_zh_chars, recommended_en_words } = capability.prompt_budget ?? {};
  // A Chinese name leads to the recommended number of characters. If that is missing, or the name
  // isn't Chinese, the recommended number of words applies, if there is one.
  const recommended = CHINESE.test(input.name) ? recommended_zh_chars : null;
  // The recommendation limits the optional texts, not the header. With a limit of 560 and 300
  // recommended, a header of 200 leaves 100 characters. A header of 350 raises the room to 350,
  // which leaves none.
  const { selected, omitted } = select(candidates, header, {
    chars: Math.min(most, recommended ? Math.max(chars(header), recommended) : most),
    words: recommended ? null : recommended_en_words,
  });
  const base_prompt = header + written(selected);
  // These go into the digest with the prompt, so another photo or a changed source counts as
  // another prompt even where the words are the same.
  const made = {
    dependency_refs: [
      { kind: 'product_name', id: 'name', digest: textDigest(input.name) },
      ...identity.map(({ reference }) => reference),
      ...skuReferences(context),
      ...photoReferences(context),
      ...selected.map(copyReference),
      ...slotReferences(context),
    ],
    reference_bindings: bindings,
  };
  return {
    base_prompt,
    base_prompt_digest: promptDigest(base_prompt, made),
    strategy,
    ...made,
    hard_constraints: {
      identity: identity.map(({ field, text }) => `${field}=${text}`),
      sku,
      no_new: ['品牌', '认证', '赠品', 'SKU事实'],
      subject_reference_ids: bindings.anchor_asset_ids,
    },
    visible_text: selected.filter(({ use }) => use === 'shown').map(({ text }) => text),
    provider_budget: { omitted_copy_refs: omitted, filtered_copy_refs: filtered },
  };
}

/** What the image model must know in any case. */
function headerFor(context: PromptContext, identity: PromptFact[], isTextless: boolean): string {
  const { input, slot, strategy, sku } = context;
  const lines = [`为「${input.name}」制作${STRATEGIES[strategy]}。`];
  if (slot.width && slot.height) lines.push(`画幅${slot.width}:${slot.height}。`);
  lines.push('保持真实主体结构、颜色、材质、Logo、包装及部件。');
  if (isTextless) lines.push(NO_TEXT);
  lines.push(photoLines(context));
  if (sku) lines.push(`本规格：${skuLine(sku)}。`);
  // The standard hero doesn't give the model a free hand with the background. The other kinds do.
  const background = strategy === 'standard_hero' ? '' : '；背景构图可自由发挥';
  lines.push(`不虚构品牌、认证、赠品或SKU事实${background}。`);
  if (identity.length > 0)
    lines.push(`已知身份：${identity.map(({ field, text }) => `${field}=${text}`).join('；')}。`);
  return lines.join('');
}

/** The texts that could go into the prompt, the most important ones first. */
function candidatesFor(
  context: PromptContext,
  told: PromptFact[],
): { candidates: Candidate[]; filtered: LeftOut[] } {
  const { input, slot, strategy, sku } = context;
  const filtered: LeftOut[] = [];
  // Shared by all sources, so a text that comes twice stays with the more important one. The
  // repetition isn't recorded as left out.
  const known = new Set<string>();

  const piecesOf = (id: string, kind: string, source: unknown, use: Candidate['use'] = 'followed') =>
    pieces(source).flatMap((piece, part): Candidate[] => {
      const text = withoutForbidden(piece);
      // Recorded whenever a forbidden word was cut out, even if the rest is still used: `顶级做工` is
      // noted here and goes on as `做工`.
      if (text !== piece) filtered.push({ id, part, reason: 'extreme_claim' });
      if (text === '' || known.has(text)) return [];
      // Added before the quantity check, so a wrong number that several sources repeat is recorded
      // once.
      known.add(text);
      if (!sku || hasQuantityOf(sku, text)) return [{ id, part, kind, text, use }];
      filtered.push({ id, part, reason: 'sku_quantity_mismatch' });
      return [];
    });

  const wish = factText(slot.manual_theme);
  // The order is the priority when room runs out. The place in the finished prompt is decided by
  // `written`, which groups by use.
  const candidates = [
    ...piecesOf('slot-copy', 'slot', slot.copy, 'shown'),
    ...piecesOf('recipe-title', 'slot', slot.recipe?.text?.title, 'shown'),
    ...piecesOf('recipe-body', 'slot', slot.recipe?.text?.body, 'shown'),
    ...(TEMPLATE.test(slot.scene) ? [] : piecesOf('slot-scene', 'scene', slot.scene)),
    ...piecesOf('slot-label', 'label', slot.label),
    ...input.facts
      .filter(fact => factIds(slot).includes(fact.id) && !told.includes(fact))
      .flatMap(({ id, text }) => piecesOf(id, 'fact', text)),
    // Half a wish can mean the opposite, so it isn't taken apart.
    ...(wish ? [{ id: 'manual-theme', part: 0, kind: 'theme', text: wish, use: 'wish' } as const] : []),
    ...copyFor(strategy, input.copy).flatMap(({ id, kind, text }) => piecesOf(id, kind, text)),
  ];
  return { candidates, filtered };
}

function factIds({ fact_ids, recipe }: ImageSlot): string[] {
  return [...(fact_ids ?? []), ...(recipe?.fact_ids ?? [])];
}

/** Images follow what speaks for the product. */
function copyFor(strategy: PromptContext['strategy'], copy: CopyText[]): CopyText[] {
  if (strategy === 'standard_hero') return [];
  return copy.filter(({ kind }) => kind !== 'audiences' && kind !== 'direction');
}

/**
 * Splits at full stops, semicolons, commas and line breaks but not at `、`, so a list such as
 * `收纳衣物、玩具` stays together. Parts are counted after empty pieces are dropped.
 */
function pieces(source: unknown): string[] {
  return factText(source)
    .split(/[。；，\n]+/)
    .map(piece => piece.trim())
    .filter(piece => piece !== '');
}

/** A text that tells another number of pieces than the SKU has would mislead buyers. */
function hasQuantityOf({ quantity, unit }: PromptSku, text: string): boolean {
  // Every word starts with an empty unit, so without this line any number in a text would be
  // compared with the quantity.
  if (unit === '') return true;
  // For a SKU of 2 `个`, `3个装` fails and `3层加厚` passes, since its word doesn't start with the unit.
  // A text without numbers passes as well.
  return [...text.matchAll(QUANTITIES)].every(
    ([, number, word]) => !word?.startsWith(unit) || Number(number) === Number(quantity),
  );
}

/** A text that is too long makes room for the shorter ones after it. */
function select(
  candidates: Candidate[],
  header: string,
  room: { chars: number; words?: number | null },
): { selected: Candidate[]; omitted: LeftOut[] } {
  const selected: Candidate[] = [];
  const omitted: LeftOut[] = [];
  const used = { chars: chars(header), words: words(header) };
  for (const candidate of candidates) {
    const { id, part, text, use } = candidate;
    const { before, open, close, after } = USES[use];
    // The words around a group are paid for by its first text. A shown text of four characters
    // costs 4 + 2 quotes + 11 around the group = 17, and the next one of that length 6.
    const isFirst = !selected.some(other => other.use === use);
    const added = chars(open + text + close) + (isFirst ? chars(before + after) : 0);
    // Both limits have to hold, and a missing word limit doesn't count. The sums must match what
    // `written` produces, or the prompt could outgrow the room.
    const isOver = used.chars + added > room.chars || (room.words && used.words + words(text) > room.words);
    if (isOver) {
      omitted.push({ id, part, reason: 'over_budget' });
      continue;
    }
    selected.push(candidate);
    used.chars += added;
    used.words += words(text);
  }
  return { selected, omitted };
}

function written(selected: Candidate[]): string {
  // Groups follow the order of `USES`: shown texts, the wish, then what is followed. Within a
  // group the priority order stays. A use without texts writes nothing, not even its introduction.
  return Object.entries(USES)
    .map(([use, { before, open, close, after }]) => {
      const texts = selected
        .filter(candidate => candidate.use === use)
        .map(({ text }) => open + text + close);
      return texts.length > 0 ? before + texts.join('') + after : '';
    })
    .join('');
}

function copyReference({ id, part, text }: Candidate): PromptReference {
  return { kind: 'copy', id, part, digest: textDigest(text) };
}

function words(text: string): number {
  // Counts what stands between spaces, so a Chinese sentence without spaces is one word.
  return text.split(/\s+/).length;
}

function budgetRefusal(message: string): Refusal {
  // Both refusals about room share this code, so a caller can tell them from others without
  // reading the message.
  return new Refusal(message, { code: 'prompt_budget_insufficient' });
}
