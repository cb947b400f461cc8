/*
 * Turns a T1 recipe into a square marketing picture with one main photo and three cards, and
 * refuses with a review error once the product no longer backs it. The texts and fact ids are
 * derived from the recipe, and a slot must repeat them exactly, so the recipe is the source of
 * truth. Drawing builds a slot from the recipe and puts it through the same checks before it reads
 * a photo file. The photo order, primary first and then the cards, is shared by the checks, the
 * reading and the drawing.
 */
import { isDeepStrictEqual } from 'node:util';
import type { FactText, T1Card, T1Recipe } from '../../contract/images/marketing-image.ts';
import type { ImageFact, ImageSlot, PlanningSource } from '../../contract/images/planned-image.ts';
import { SQUARE } from '../../contract/images/sizes.ts';
import { DEFAULT_VISUAL, type StoreStyleVisual } from '../../contract/images/store-styles.ts';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import { asList, isFilled } from '../../contract/payload.ts';
import { generalFacts } from '../../contract/products/confirmed-facts.ts';
import { says } from '../../contract/products/fact-pieces.ts';
import { readUnchanged } from '../../platform/digest.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { type Draw, type DrawnImage, drawPage, photoForPage } from './drawn-image.ts';
import type { TemplateDrawing } from './pages/marketing-three-cards.page.ts';
import { validateVisual } from './sop-store-style.ts';

/** What a recipe is checked against. */
export interface T1Context {
  /**
   * Each list counts as empty when it is left out, so an otherwise sound recipe that comes without
   * sources ends as source_missing.
   */
  sources?: PlanningSource[];
  facts?: ImageFact[];
  skus?: DraftSku[];
}

interface T1Input extends T1Context {
  draw: Draw;
  recipe: T1Recipe;
  /** Of the stores that the image is for. */
  style_visual?: StoreStyleVisual;
}

/** Every image of this template has it. */
export const SCENE = '真实产品主图配三张卖点卡片，文字全部来自已确认的商品事实';

/** No text is nearer to the edge. */
const SAFE_MARGIN = 48;
/**
 * Also the bound for distinct photos: the primary and the cards together must give more than this
 * many ids.
 */
const CARDS = 3;

/**
 * The key travels on the error as its reason and the value as its message. The whole table also
 * goes to drawPage as its messages.
 */
const REVIEW_REASONS = {
  invalid_contract: 'T1图片契约无效',
  missing_text: '营销主图的标题、副标题、卡片文字和底部文字都要填写，并选择依据的商品事实',
  missing_fact: '营销主图的文字须依据已确认、并适用于全部SKU的商品事实，请重新选择',
  fact_changed: '营销主图依据的商品事实已修改，请重新选择文字',
  text_not_confirmed: '营销主图的文字与商品事实的原文不同，请按原文填写',
  source_missing: 'T1素材缺失',
  source_changed: '营销主图的卡片照片已更换，请重新选择照片',
  source_identity: '营销主图要用一张主照片和三张不同的卡片照片，请重新选择照片',
  source_id_not_unique: '同一张照片出现了两次，请把其中一张的用途改为“不用这张”',
  source_sha_mismatch: '营销主图的照片文件已更换或被删除，请重新选择照片',
  render_failed: 'T1本地渲染失败',
  text_overflow: 'T1文字无法在安全区域排版',
  layout_overlap:
    '店铺风格要求的商品较大，营销主图放不下全部文字，请换短一些的文字，或调小店铺风格的商品占比',
};

/** What an image has from its recipe: its texts from top to bottom, and the facts behind them. */
export function textForT1(recipe: T1Recipe): Pick<ImageSlot, 'copy' | 'scene' | 'fact_ids'> {
  // validateT1 merely casts slot.recipe, so the shape is tested here first; spreading cards that
  // aren't a list would otherwise end in a plain TypeError.
  if (recipe?.template_id !== 'T1' || recipe.version !== 1 || !Array.isArray(recipe.cards))
    throw review('invalid_contract');
  const { title, subtitle, footer, cards } = recipe;
  // Three cards give six lines: title, subtitle, the three labels, footer. The optional chaining
  // turns a missing part into undefined, which the test below reports as missing_text.
  const texts = [title?.text, subtitle?.text, ...cards.map(card => card?.label), footer?.text];
  // The order differs from that of the texts, which does no harm because validateT1 compares ids
  // sorted. Two texts from the same fact leave one id in the result.
  const facts = [title, subtitle, footer, ...cards].map(part => part?.fact_source?.fact_id);
  if (!texts.every(isFilled) || !facts.every(isFilled)) throw review('missing_text');
  return {
    copy: texts.map(text => text.trim()).join('\n'),
    scene: SCENE,
    fact_ids: [...new Set(facts)],
  };
}

/** Whether the product still supports all that an image of this template shows. */
export function validateT1(slot: ImageSlot, { sources = [], facts = [], skus = [] }: T1Context): true {
  const { kind, purpose, image_type, width, height } = slot;
  const isMarketing = kind === 'main' && purpose === 'marketing' && image_type === 'marketing_hero';
  if (!isMarketing || width !== SQUARE.width || height !== SQUARE.height) throw review('invalid_contract');
  const recipe = slot.recipe as T1Recipe;
  // Must come before the checks below: it makes sure that each part has a text and a fact id, and
  // checkCards and checkTexts read fact_source without a guard.
  const { copy, scene, fact_ids } = textForT1(recipe);
  checkCards(recipe);
  checkPhotos(recipe, slot, { sources, skus });
  // A fact that generalFacts leaves out is reported by checkTexts as missing_fact, even if the
  // product has it.
  checkTexts(recipe, generalFacts({ facts, skus }));
  // A slot stores copies of what its recipe yields, and a copy that has drifted is refused. The
  // order of the two id lists doesn't matter, but repeated ids do.
  if (
    slot.copy !== copy ||
    slot.scene !== scene ||
    !hasSame(slot.fact_ids, fact_ids) ||
    !hasSame(slot.reference_ids, photosIn(recipe))
  )
    throw review('invalid_contract');
  return true;
}

/** Draws the image of a recipe that the product supports. */
export async function renderT1({ draw, recipe, style_visual, ...context }: T1Input): Promise<DrawnImage> {
  // The slot comes from the recipe itself, so the comparison at the end of validateT1 holds by
  // construction. What can fail here are the checks of cards, photos and texts.
  validateT1(slotOf(recipe), context);
  const style = validateVisual(style_visual ?? DEFAULT_VISUAL);
  // Promise.all keeps the order of photosIn, so index 0 is the primary photo and the rest line up
  // with recipe.cards. The code below pairs them by index alone.
  const photos = await Promise.all(photosIn(recipe).map(id => readPhoto(id, context.sources)));
  const [photo = '', ...cards] = await Promise.all(
    photos.map(({ bytes }, index) => photoForPage(bytes, index === 0 ? 'drawn' : 'card')),
  );
  const { title, subtitle, footer } = recipe;
  const argument: TemplateDrawing = {
    photo,
    cards: recipe.cards.map(({ card_id, label, generation }, index) => {
      return { card_id, label, photo: cards[index] ?? '', isScene: generation !== undefined };
    }),
    title: title.text,
    subtitle: subtitle.text,
    footer: footer.text,
    safe_margin: SAFE_MARGIN,
    style,
  };
  const { picture, measures } = await drawPage(draw, {
    page: new URL('./pages/marketing-three-cards.page.ts', import.meta.url),
    ...SQUARE,
    argument,
    messages: REVIEW_REASONS,
  });
  const shared = {
    template_id: 'T1',
    safe_margin: SAFE_MARGIN,
    background: style.background,
  };
  return {
    bytes: picture,
    transform: {
      ...shared,
      version: 1,
      image_type: 'marketing_hero',
      canvas: SQUARE,
      text_policy: 'render_confirmed_facts',
      scene: SCENE,
      font_version: 'canvas-font-resolution-v1',
    },
    analysis: {
      ...shared,
      decision: 'accepted',
      render_version: 1,
      canvas_size: SQUARE,
      ...(measures as Pick<DrawnImage['analysis'], 'subject_rect'>),
      source_sha256: {
        primary: photos[0]?.sha256,
        cards: Object.fromEntries(recipe.cards.map(({ card_id, asset_sha }) => [card_id, asset_sha])),
      },
      semantic_segmentation: false,
      provider_generation_calls: 0,
    },
  };
}

/** The image that a recipe stands for. */
function slotOf(recipe: T1Recipe): ImageSlot {
  // With no SKU ids, the SKU test in checkPhotos passes for a recipe that is drawn directly; it
  // has an effect for slots that name SKUs.
  return {
    id: 'T1',
    kind: 'main',
    purpose: 'marketing',
    image_type: 'marketing_hero',
    order: 1,
    ...SQUARE,
    sku_ids: [],
    ...textForT1(recipe),
    reference_ids: photosIn(recipe),
    recipe: { ...recipe },
  };
}

async function readPhoto(asset_id: string, sources: PlanningSource[] = []) {
  // An unknown id leaves the path empty, which skips the reading and ends in the same refusal as a
  // file that readUnchanged gives nothing for.
  const { path = '', sha256 = '' } = sources.find(source => source.asset_id === asset_id) ?? {};
  const bytes = path && (await readUnchanged(path, sha256));
  if (!bytes) throw review('source_sha_mismatch', { asset_id, expected: sha256 });
  return { bytes, sha256 };
}

function review(reason: keyof typeof REVIEW_REASONS, details?: Record<string, unknown>): NeedsReviewError {
  return new NeedsReviewError(REVIEW_REASONS[reason], reason, details);
}

function checkCards({ cards }: T1Recipe): void {
  // A card for the fact "name" must have the selling point "fact:name". This ties the card's
  // selling point to the fact its label is checked against.
  const isReady = ({ card_id, status, selling_point_id, fact_source }: T1Card) =>
    isFilled(card_id) && status === 'ready' && selling_point_id === `fact:${fact_source.fact_id}`;
  // Both tests are needed. Ids a, a, b have the right length but only two distinct values; a, b,
  // c, c have three distinct values but four cards.
  if (new Set(cards.map(({ card_id }) => card_id)).size !== CARDS || cards.length !== CARDS)
    throw review('invalid_contract');
  const unready = cards.find(card => !isReady(card));
  if (unready) throw review('invalid_contract', { card_id: unready.card_id });
}

function checkPhotos(
  recipe: T1Recipe,
  { sku_ids = [] }: ImageSlot,
  { sources, skus }: Required<Pick<T1Context, 'sources' | 'skus'>>,
): void {
  const photos = new Map(sources.map(source => [source.asset_id, source]));
  // The map keeps one source per id, so five sources of which two share an id give a map of four.
  // Without this test the later source would silently win.
  if (photos.size < sources.length) throw review('source_id_not_unique');
  const missing = photosIn(recipe).find(id => !photos.has(id));
  if (missing !== undefined) throw review('source_missing', { asset_id: missing });

  const { primary_asset_id: asset_id, cards } = recipe;
  const primary = photos.get(asset_id);
  // The SKU must still exist and must also be listed on the primary photo.
  const showsSku = (id: string) => skus.some(sku => sku.id === id) && primary?.sku_ids?.includes(id);
  // One primary and three cards need four different ids. If a card reuses the primary photo, the
  // set has three and is refused. This counts on checkCards having fixed the number of cards.
  if (
    primary?.role !== 'product_primary' ||
    !sku_ids.every(showsSku) ||
    new Set(photosIn(recipe)).size <= CARDS
  )
    throw review('source_identity', { asset_id });
  // The recipe holds the digest that each card photo had when it was written, so a replaced photo
  // shows up here before a file is read.
  const changed = cards.find(card => card.asset_sha !== photos.get(card.asset_id)?.sha256);
  if (changed) throw review('source_changed', { asset_id: changed.asset_id });
}

/** Each text must be what its fact says now, as a whole or as a piece that can stand alone. */
function checkTexts({ title, subtitle, footer, cards }: T1Recipe, facts: ImageFact[]): void {
  // The order decides which reason is reported: the fact is gone, its value is no longer the one
  // quoted in the recipe, or the shown text isn't borne out by that value.
  const check = (field: string, value: string, { fact_id, text }: FactText['fact_source']) => {
    const fact = facts.find(({ id }) => id === fact_id);
    if (!fact) throw review('missing_fact', { field, fact_id });
    if (fact.value !== text) throw review('fact_changed', { field, fact_id });
    if (!says(fact.value, value)) throw review('text_not_confirmed', { field, fact_id, value });
  };
  for (const { label, fact_source } of cards) check('card.label', label, fact_source);
  for (const [field, { text, fact_source }] of Object.entries({ title, subtitle, footer }))
    check(field, text.trim(), fact_source);
}

/**
 * The primary photo must stay first: renderT1 treats index 0 as the main photo. Repeats are kept,
 * so checkPhotos can detect them.
 */
function photosIn({ primary_asset_id, cards }: T1Recipe): string[] {
  return [primary_asset_id, ...cards.map(({ asset_id }) => asset_id)];
}

/**
 * toSorted works on copies, so neither list is reordered for its owner. The ids a, a don't match a
 * single a.
 */
function hasSame(ids: string[], expected: string[]): boolean {
  return isDeepStrictEqual(asList(ids).toSorted(), expected.toSorted());
}
