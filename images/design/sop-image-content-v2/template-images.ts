/*
 * Builds the content bundle of a product. Standard and SKU images come from the base plan, while
 * marketing and detail images are made from the evidence, first as Content and then as slots
 * through contentSlot. One list of missing reasons is passed along and filled on the way, so it is
 * complete only after both groups are made. The predicates and supportOf also serve
 * validateBundle, which recounts a stored bundle by the same rules.
 */
import {
  type ContentBundle,
  DETAIL_TITLES,
  type DetailType,
  type Evidence,
  type ImageKind,
  type ImageSlot,
  type ImageSupport,
  type MissingReason,
  type StyleReferences,
  type ThemeKind,
} from '../../../contract/images/planned-image.ts';
import { confirmedFacts } from '../../../contract/products/confirmed-facts.ts';
import { NeedsReviewError } from '../needs-review.ts';
import { primaryPhoto } from '../sop-detail-template/photos.ts';
import { orReview } from '../sop-detail-template/plan.ts';
import { type DetailText, detailText, lineOf } from '../sop-detail-template/texts.ts';
import { contentSlot, evidenceOf, isDetailType, type SlotContent } from './one-image.ts';
import { type EvidenceData, type EvidenceOption, evidenceOptions, sellingTheme } from './possible-texts.ts';
import { skuImage } from './sku-image.ts';
import { styleReferences } from './style-references.ts';

export interface ContentInput extends EvidenceData {
  /** The plan that has the standard images and those of the SKUs. */
  base?: { images?: ImageSlot[] };
  style_references?: StyleReferences | null;
}

/** How many images of each group a product can have. */
const TARGETS = { standard: 2, marketing: 8, detail: 13 } as const;

/** The images that the product's confirmed data support. What can't be made is listed with the reason. */
export function build(input: ContentInput): ContentBundle {
  const { base, skus = [], sources = [] } = input;
  const primary_asset_id = primaryPhoto(sources).asset_id;
  const styles = styleReferences(input.style_references, sources);
  const missing: MissingReason[] = [];

  const marketing = marketingContents(input, missing).map((content, index) =>
    contentSlot({
      ...content,
      number: index + 1,
      primary_asset_id,
      style_ref_ids: styles.hero.asset_ids,
    }),
  );
  const details = detailContents(input, missing).map((content, index, all) => {
    // Counts the images of this type up to and including this one: D1, D2, D2 get 1, 1, 2.
    const number = all.slice(0, index + 1).filter(({ type }) => type === content.type).length;
    return contentSlot({ ...content, number, primary_asset_id, style_ref_ids: styles.detail.asset_ids });
  });
  const given = base?.images ?? [];
  // Standard and marketing images are both of kind main, so the order is set after joining them.
  // Behind two standard images, main-m2-1 gets order 3 and keeps its id.
  const images = numbered([
    ...given.filter(isStandard).slice(0, TARGETS.standard),
    ...marketing,
    ...details,
    ...given.filter(({ kind }) => kind === 'sku').map(image => skuImage(image, sources, styles)),
  ]);
  // The detail plan repeats the numbered detail slots. validateBundle refuses a bundle in which
  // the two differ.
  return {
    image_content_version: 2,
    style_references: styles,
    images,
    detail_plan: {
      version: 2,
      content_version: 2,
      items: images.filter(isTypedDetail),
      decisions: missing.filter(({ kind }) => kind === 'detail'),
    },
    image_support: { ...supportOf(images, skus.length), missing_reasons: missing },
  };
}

/**
 * The target for SKU images is the product's number of SKUs; the other targets are fixed.
 */
export function supportOf(images: ImageSlot[], skus: number): Omit<ImageSupport, 'missing_reasons'> {
  const group = (target: number, belongs: (image: ImageSlot) => boolean) => ({
    target,
    supported_count: images.filter(belongs).length,
  });
  return {
    standard: group(TARGETS.standard, isStandard),
    marketing: group(TARGETS.marketing, isMarketing),
    detail: group(TARGETS.detail, isTypedDetail),
    sku: group(skus, ({ kind }) => kind === 'sku'),
  };
}

/**
 * The kind isn't enough here, because marketing images are main images too.
 */
export function isStandard({ kind, image_type }: ImageSlot): boolean {
  return kind === 'main' && image_type === 'standard_hero';
}

export function isMarketing({ recipe }: ImageSlot): boolean {
  return recipe?.template_id === 'M2';
}

export function isTypedDetail({ recipe }: ImageSlot): boolean {
  return recipe?.content_version === 2;
}

/** Each image with its place among those of its kind. */
export function numbered(images: ImageSlot[]): ImageSlot[] {
  const counts: Record<ImageKind, number> = { main: 0, detail: 0, sku: 0 };
  return images.map((image): ImageSlot => {
    counts[image.kind] += 1;
    // An image already in its place is returned as the same object, and the others are copied, so
    // the input isn't changed.
    return image.order === counts[image.kind] ? image : { ...image, order: counts[image.kind] };
  });
}

export type Content = Omit<SlotContent, 'number' | 'primary_asset_id' | 'style_ref_ids'>;

/** One use, one close-up, and then what speaks for the product. No text comes twice. */
function marketingContents(input: EvidenceData, missing: MissingReason[]): Content[] {
  // The body of the D1 text is the title of each marketing image. When it needs review, add can
  // make no image and notes a missing reason each time.
  const name = orReview(() => detailText('D1', input));
  const contents: Content[] = [];
  const add = (type: ThemeKind, options: EvidenceOption[]) => {
    // Takes the first text that no earlier image has, so a later close-up can step in when the
    // first one repeats the scene's text.
    const option = options.find(({ text }) => contents.every(({ body }) => body !== text));
    if (option && !(name instanceof NeedsReviewError))
      contents.push({ ...optionContent(type, option), title: name.body });
    else missing.push({ kind: 'main', type, reason: 'missing_confirmed_evidence' });
  };
  add('scene', evidenceOptions('scene', input));
  add('product_detail', evidenceOptions('product_detail', input));

  const used = new Set<string>();
  for (const entry of evidenceOptions('D2', input)) {
    // One selling point gives at most one image here, even if it comes with several texts. Without
    // a binding the fact stands for the point.
    const key = entry.binding_id ?? entry.fact_id;
    if (contents.length === TARGETS.marketing) break;
    if (used.has(key) || contents.some(({ body }) => body === entry.text)) continue;
    used.add(key);
    add(sellingTheme(entry), [entry]);
  }
  // With 5 images made, the missing number is 3.
  if (contents.length < TARGETS.marketing)
    missing.push({
      kind: 'main',
      type: 'marketing',
      reason: 'insufficient_distinct_adopted_points',
      missing: TARGETS.marketing - contents.length,
    });
  return contents;
}

function detailContents(input: EvidenceData, missing: MissingReason[]): Content[] {
  // The order here is the order of the images in the bundle. The counts add up to TARGETS.detail
  // (1 + 3 + 2 + 2 + 2 + 1 + 1 + 1 = 13), so change them together.
  const groups: [DetailType, number, (Content | undefined)[]][] = [
    ['D1', 1, [dataContent('D1', input)]],
    ['D2', 3, optionContents('D2', input)],
    ['D3', 2, optionContents('D3', input)],
    ['D4', 2, closeUps(evidenceOptions('D4', input)).map(option => optionContent('D4', option))],
    ['D7', 2, optionContents('D7', input)],
    ['D5', 1, [dataContent('D5', input)]],
    ['D6', 1, [dataContent('D6', input)]],
    ['D8', 1, [dataContent('D8', input)]],
  ];
  return groups.flatMap(([type, count, contents]) => {
    const found = contents.filter(content => content !== undefined).slice(0, count);
    // Each empty place gets its own reason: one D2 image found out of 3 adds two.
    for (let lacking = found.length; lacking < count; lacking += 1)
      missing.push({ kind: 'detail', type, reason: 'missing_confirmed_evidence' });
    return found;
  });
}

/** Different facts may say the same. It is shown once. */
function optionContents(type: DetailType, input: EvidenceData): Content[] {
  const options = evidenceOptions(type, input);
  return options
    .filter(({ text }, index) => options.findIndex(option => option.text === text) === index)
    .map(option => optionContent(type, option));
}

/**
 * A marketing image gets an empty title here, and the caller has to put in the product's D1 text.
 */
export function optionContent(type: SlotContent['type'], option: EvidenceOption): Content {
  return {
    type,
    title: isDetailType(type) ? DETAIL_TITLES[type] : '',
    body: option.text,
    evidence: [evidenceOf(option)],
    ...(option.source_asset_id && { closeUp: option }),
  };
}

/** An image whose text is made from all the data at once. */
function dataContent(type: DetailType, input: EvidenceData): Content | undefined {
  const text = orReview(() => detailText(type, input));
  // Undefined makes detailContents count the place as missing, so the other images can still be
  // made.
  return text instanceof NeedsReviewError ? undefined : textContent(type, text, input);
}

export function textContent(type: DetailType, text: DetailText, { facts }: EvidenceData): Content {
  const evidence = text.fact_ids.map((fact_id): Evidence => {
    const fact = confirmedFacts(facts).find(({ id }) => id === fact_id);
    // A fact that is no longer confirmed keeps its id, with an empty text.
    return { fact_id, text: fact ? lineOf(fact) : '' };
  });
  const { structured } = text;
  const content: Content = { type, title: DETAIL_TITLES[type], body: text.body, evidence };
  if (structured && 'rows' in structured) content.rows = structured as SlotContent['rows'];
  return content;
}

/** Two close-ups that show different parts. A whole photo is no second one when a part of it can be shown instead. */
function closeUps(options: EvidenceOption[]): EvidenceOption[] {
  const [first, ...others] = options;
  if (!first) return [];
  const fresh = others.filter(option => partOf(option) !== partOf(first));
  // Say the first shows one part of photo A, and the others are all of A and another part of A.
  // The whole photo is passed over and the other part is taken. With no other part, the whole
  // photo is second.
  const second = fresh.find(
    option =>
      option.region || !fresh.some(other => other.region && other.source_asset_id === option.source_asset_id),
  );
  return second ? [first, second] : [first];
}

function partOf({ source_asset_id, region }: EvidenceOption): string {
  // Regions are compared by their numbers, so two that merely overlap count as different parts.
  return JSON.stringify([source_asset_id, region]);
}
