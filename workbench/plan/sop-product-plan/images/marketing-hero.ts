/*
 * Builds a marketing image from the product's name, its primary photo and three selling points
 * with a photo each. Selling points are first matched to confirmed facts, then to the seller's
 * bindings by their notes, which gives the cards. The recipe made from these carries the source
 * fact of each text, and validateSceneCards judges the finished candidate. Whatever is missing,
 * ambiguous or in need of review gives undefined, so the caller keeps the image as it was.
 */
import type { FactText, T1Recipe } from '../../../../contract/images/marketing-image.ts';
import type { ImageFact, ImageSlot, SellingPoint } from '../../../../contract/images/planned-image.ts';
import type { SourceImage } from '../../../../contract/images/source-images.ts';
import { isFilled } from '../../../../contract/payload.ts';
import type { ReferenceBinding } from '../../../../contract/products/attachments.ts';
import { generalFacts } from '../../../../contract/products/confirmed-facts.ts';
import { says } from '../../../../contract/products/fact-pieces.ts';
import { NeedsReviewError } from '../../../../images/design/needs-review.ts';
import { orReview } from '../../../../images/design/sop-detail-template/plan.ts';
import { textForT1 } from '../../../../images/local/sop-marketing-template.ts';
import { validateSceneCards } from '../../../../images/local/sop-t1-scenes.ts';
import { imageData, type PlannedProduct } from '../../../../images/plans/planned-product.ts';

/** A selling point with the photo that the seller's template shows it by. */
interface Card {
  text: FactText;
  photo: SourceImage;
}

/** The kinds of pictures in the template that can show a selling point. */
const CARD_KINDS = ['参考图', '主图'];
const CARDS = 3;

/**
 * The main image as the product's name, its photo and three selling points, each with its own photo. Undefined when the
 * product doesn't have exactly these, or when a person would have to look at them first.
 */
export function marketingHero(
  image: ImageSlot,
  product: PlannedProduct,
  primary: SourceImage,
  points: SellingPoint[],
  bindings: ReferenceBinding[],
): ImageSlot | undefined {
  const context = imageData(product);
  const facts = generalFacts(context);
  // Exactly one filled product name is needed, as two would leave the title open.
  const [name, ...otherNames] = facts.filter(({ field, value }) => field === '商品名称' && isFilled(value));
  const cards = cardsOf(
    bindings,
    points.flatMap(point => factTextOf(point, facts) ?? []),
    product.sources,
  );
  // Catches two cards with the same words: three cards but two different texts give no image.
  const texts = new Set(cards.map(({ text }) => text.text));
  if (!name || otherNames.length > 0 || cards.length !== CARDS || texts.size < CARDS) return undefined;

  // The title is trimmed for display, while its fact source keeps the value as it is confirmed.
  const recipe = recipeOf(primary, fromFact(name, String(name.value).trim()), cards);
  // A need for review comes back as a value here instead of being thrown, and is turned into
  // undefined below.
  const hero = orReview(() => {
    // Starts from the proposed image, so its id stays. The texts are spread last and replace the
    // copy that the model has proposed.
    const candidate: ImageSlot = {
      ...image,
      purpose: 'marketing',
      image_type: 'marketing_hero',
      recipe: { ...recipe },
      reference_ids: [primary, ...cards.map(({ photo }) => photo)].map(({ asset_id }) => asset_id),
      ...textForT1(recipe),
    };
    validateSceneCards(candidate, context);
    return candidate;
  });
  return hero instanceof NeedsReviewError ? undefined : hero;
}

/** Undefined when a selling point isn't word for word what its one fact says. */
function factTextOf({ text, fact_ids }: SellingPoint, facts: ImageFact[]): FactText | undefined {
  // A point that rests on several facts, or on none, can't be traced to one source and gives no
  // card.
  if (!isFilled(text) || !Array.isArray(fact_ids) || fact_ids.length !== 1) return undefined;
  const fact = facts.find(({ id }) => id === fact_ids[0]);
  return fact && says(fact.value, text) ? fromFact(fact, text) : undefined;
}

function fromFact({ id, value }: ImageFact, text: string): FactText {
  // The displayed text may be one piece of the fact; the source holds the fact's whole value.
  return { text, fact_source: { fact_id: id, text: String(value) } };
}

function cardsOf(bindings: ReferenceBinding[], texts: FactText[], sources: SourceImage[]): Card[] {
  return bindings.flatMap(({ kind = '', note, attachment_id }) => {
    // The trimmed note has to equal exactly one selling point. If two points have the same text,
    // the binding gives no card.
    const [text, ...others] = texts.filter(known => isFilled(note) && known.text === note.trim());
    const photo = sources.find(({ id, role }) => id === attachment_id && role === 'style_reference');
    // A binding gives one card or none, and the cards keep the sequence of the bindings.
    return CARD_KINDS.includes(kind) && text && others.length === 0 && photo ? { text, photo } : [];
  });
}

function recipeOf(primary: SourceImage, title: FactText, cards: Card[]): T1Recipe {
  // The first card's text serves as subtitle and the third one's as footer. The title would stand
  // in with fewer cards, but marketingHero has turned those away by then.
  const [subtitle = title, , footer = title] = cards.map(({ text }) => text);
  return {
    template_id: 'T1',
    version: 1,
    primary_asset_id: primary.asset_id,
    title,
    subtitle,
    footer,
    cards: cards.map(({ text: { text, fact_source }, photo }, index) => ({
      card_id: `card-${index + 1}`,
      selling_point_id: `fact:${fact_source.fact_id}`,
      asset_id: photo.asset_id,
      asset_sha: photo.sha256,
      label: text,
      fact_source,
      status: 'ready',
    })),
  };
}
