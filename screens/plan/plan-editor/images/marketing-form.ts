import type { FactText, T1Recipe } from '../../../../contract/images/marketing-image.ts';
import type { ImageFact, ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import type { Attachment } from '../../../../contract/products/attachments.ts';
import { generalFacts } from '../../../../contract/products/confirmed-facts.ts';
import { factPieces, listMembers, says } from '../../../../contract/products/fact-pieces.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';

/** What the seller has chosen for the marketing image. Whatever isn't chosen yet is empty. */
export interface T1Form extends Record<T1Text, string> {
  /** Of the photo. */
  primary: string;
  cards: T1FormCard[];
}

/** The texts of the whole image. Like those of the cards, each is a fact choice. */
export type T1Text = 'title' | 'subtitle' | 'footer';

export interface T1FormCard {
  fact: string;
  /** Of the photo. */
  asset: string;
  /** A model draws a scene in place of the photo. */
  generation: boolean;
}

/** What the texts and photos are chosen from. */
export interface T1Materials {
  /** Those that hold for every SKU. */
  facts: ImageFact[];
  photos: T1Photo[];
}

export interface T1Photo {
  id: string;
  name: string;
  sha256: string;
  /** It shows the product as a whole. */
  isPrimary: boolean;
}

/** Photos of other things than the product, and those that the seller doesn't want. */
const NOT_SHOWN: Attachment['role'][] = ['qualification', 'style_reference', 'unused'];
const CARDS = 3;
const EMPTY_CARD: T1FormCard = { fact: '', asset: '', generation: false };
export const EMPTY_FORM: T1Form = {
  primary: '',
  title: '',
  subtitle: '',
  footer: '',
  cards: Array.from({ length: CARDS }, () => EMPTY_CARD),
};

export const TEXT_NAMES: Record<T1Text, string> = { title: '标题', subtitle: '副标题', footer: '底部总结' };

export function materialsOf(
  facts: ImageFact[] = [],
  attachments: Attachment[] = [],
  skus: DraftSku[] = [],
): T1Materials {
  const photos = attachments.filter(({ dimensions, role }) => dimensions && !NOT_SHOWN.includes(role));
  return {
    facts: generalFacts({ facts, skus }),
    photos: photos.map(({ id, asset_id, name, sha256, role }) => ({
      id: asset_id || id,
      name: name || id,
      sha256,
      isPrimary: role === 'product_primary',
    })),
  };
}

/** The images that can become a marketing image. Without any, a plan of the first version has its first plain one. */
export function marketingSlots({ images = [], image_system_version }: ProductPlan): ImageSlot[] {
  const mains = images.filter(({ kind }) => kind === 'main');
  const marketing = mains.filter(({ purpose }) => purpose === 'marketing');
  if (marketing.length > 0 || image_system_version !== 1) return marketing;
  return mains.filter(({ image_type, purpose }) => !image_type && !purpose).slice(0, 1);
}

/** The form for the recipe that a plan has, or an empty one. */
export function savedForm({ images = [] }: ProductPlan): T1Form {
  const hero = images.find(
    ({ image_type, recipe }) => image_type === 'marketing_hero' && recipe?.template_id === 'T1',
  );
  if (!hero) return EMPTY_FORM;
  const { primary_asset_id = '', title, subtitle, footer, cards = [] } = hero.recipe as Partial<T1Recipe>;
  return {
    primary: primary_asset_id,
    title: choiceOf(title),
    subtitle: choiceOf(subtitle),
    footer: choiceOf(footer),
    cards: EMPTY_FORM.cards.map((empty, index) => {
      const card = cards[index];
      if (!card) return empty;
      const { asset_id = '', label, fact_source, generation } = card;
      return {
        fact: choiceOf({ text: label, fact_source }),
        asset: asset_id,
        generation: generation?.method === 'ai_scene' && generation.version === 1,
      };
    }),
  };
}

/** What the seller begins with: the main photo, and the others in their order. The texts are theirs to choose. */
export function newForm({ photos }: T1Materials): T1Form {
  const primary = photos.find(({ isPrimary }) => isPrimary)?.id ?? '';
  const others = photos.filter(({ id }) => id !== primary);
  const cards = EMPTY_FORM.cards.map((card, place) => ({ ...card, asset: others[place]?.id ?? '' }));
  return { ...EMPTY_FORM, primary, cards };
}

/**
 * Chooses the main photo, or that of a card. A photo stands on the image only once: the one that it replaces goes to where it
 * was.
 */
export function withPhoto(form: T1Form, place: 'primary' | number, id: string): T1Form {
  const replaced = place === 'primary' ? form.primary : form.cards[place]?.asset;
  const cards = form.cards.map((card, index) => ({
    ...card,
    asset: index === place ? id : card.asset === id ? (replaced ?? '') : card.asset,
  }));
  return { ...form, cards, primary: place === 'primary' ? id : form.primary };
}

/** Each part of a fact that can stand on an image alone. */
export function factPartOptions(facts: ImageFact[]) {
  return facts.flatMap(({ id, field, value }) =>
    factPieces(value)
      .flatMap(listMembers)
      .map((text, index) => ({
        value: factChoice(id, text),
        label: `${field || id}：${text}`,
        key: `${id}-${index}`,
      })),
  );
}

/** Undefined for anything that isn't a fact choice. */
export function parseFactChoice(choice: string): { fact_id: string; text: string } | undefined {
  try {
    const { fact_id, text } = JSON.parse(choice) ?? {};
    return typeof fact_id === 'string' && typeof text === 'string' ? { fact_id, text } : undefined;
  } catch {
    return undefined;
  }
}

/** What the form says as a recipe, or why that can't be made. */
export function recipeOf(form: T1Form, materials: T1Materials): T1Recipe | { problem: string } {
  const { facts, photos } = materials;
  const problem = problemOf(form, materials);
  if (problem) return { problem };
  const textOf = (choice: string) => resolve(choice, facts) as FactText;
  return {
    template_id: 'T1',
    version: 1,
    primary_asset_id: form.primary,
    title: textOf(form.title),
    subtitle: textOf(form.subtitle),
    footer: textOf(form.footer),
    cards: form.cards.map(({ fact, asset, generation }, index) => {
      const { text, fact_source } = textOf(fact);
      return {
        card_id: `card-${index + 1}`,
        selling_point_id: `fact:${fact_source.fact_id}`,
        asset_id: asset,
        asset_sha: photos.find(({ id }) => id === asset)?.sha256 ?? '',
        label: text,
        fact_source,
        status: 'ready',
        ...(generation && { generation: { method: 'ai_scene', version: 1 } }),
      };
    }),
  };
}

/** Whether a choice doesn't fit any more, because its fact was changed or isn't confirmed now. */
export function isOutdated(choice: string, facts: ImageFact[]): boolean {
  return choice !== '' && !resolve(choice, facts);
}

/** The first thing that keeps the form from being saved, from top to bottom. */
function problemOf({ primary, cards, ...texts }: T1Form, { facts, photos }: T1Materials): string | undefined {
  const photoProblem = (id: string, name: string) => {
    if (!id) return `请选择${name}`;
    return photos.some(photo => photo.id === id) ? undefined : `${name}已不能使用，请重新选择`;
  };
  const textProblem = (choice: string, name: string) => {
    if (!choice) return `请选择${name}`;
    return isOutdated(choice, facts) ? `${name}依据的商品事实有改动，请重新选择` : undefined;
  };
  const used = [primary, ...cards.map(({ asset }) => asset)];
  const problems = [
    photoProblem(primary, '主照片'),
    textProblem(texts.title, TEXT_NAMES.title),
    textProblem(texts.subtitle, TEXT_NAMES.subtitle),
    ...cards.flatMap(({ fact, asset }, index) => [
      textProblem(fact, `卡片${index + 1}的文字`),
      photoProblem(asset, `卡片${index + 1}的照片`),
    ]),
    textProblem(texts.footer, TEXT_NAMES.footer),
    new Set(used).size < used.length ? '同一张照片只能用一次，请换一张' : undefined,
  ];
  return problems.find(Boolean);
}

function resolve(choice: string, facts: ImageFact[]): FactText | undefined {
  const { fact_id, text = '' } = parseFactChoice(choice) ?? {};
  const fact = facts.find(({ id }) => id === fact_id);
  if (!fact || !says(fact.value, text)) return undefined;
  return { text, fact_source: { fact_id: fact.id, text: String(fact.value) } };
}

/** The keys stand in one order, so that equal choices are equal texts. */
function factChoice(fact_id: string, text: string): string {
  return JSON.stringify({ fact_id, text });
}

function choiceOf({ text, fact_source }: Partial<FactText> = {}): string {
  return text && fact_source?.fact_id ? factChoice(fact_source.fact_id, text) : '';
}
