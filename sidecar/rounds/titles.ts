/*
 * Writes new titles for links and keeps the state of each title. For a new one, writeTitle gathers
 * the product's name, the words from its facts and the titles already used, and lets unlikeTitle
 * combine them into a text that differs from those. The result has no id yet; withTitle takes a
 * version that has one and makes it current. The functions that change a link return a new object
 * or the same one, and the caller has to save it.
 */
import { categoryNames, type DraftForm } from '../../contract/listings/drafts.ts';
import { typedTitle } from '../../contract/listings/typed-texts.ts';
import { requiredText } from '../../contract/payload.ts';
import { factPieces } from '../../contract/products/fact-pieces.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import type { TitleWork } from '../../contract/rounds/actions.ts';
import type { TitleAnalysis, TitleVersion } from '../../contract/rounds/state.ts';
import { messageOf } from '../../platform/failure.ts';
import { ordinaryWords } from '../drafts/composed-titles.ts';
import { factsForAll, type ProductWord, type Topic, wordsOf } from '../drafts/product-words.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { begin, findRound, linksOf, readRounds, readTexts, type StoredLink } from './records.ts';
import { partsOf, productName, unlikeTitle } from './unlike-titles.ts';

/** A title that no other link of the product has or had. */
export function writeTitle(link: StoredLink, sidecar: Sidecar): Omit<TitleVersion, 'version_id'> {
  const { records, categories } = sidecar;
  const { form, preparation } = readTexts(records, link);
  const { title = '', skus = [], category1 } = form;
  // The words and the attributes of the analysis both come from this one list, so they can't
  // disagree about the facts.
  const facts = factsForAll(preparation.facts ?? [], skus);
  const { prepared } = findRound(records, link).source;
  const names = prepared?.names ?? [title];
  // The links take the names in turn: with three names, links 1, 2 and 3 get the first, second and
  // third, and link 4 the first again. An empty list gives no valid index, so the title of the
  // form steps in.
  const name = productName(names[(link.display_index - 1) % names.length] ?? title);
  const words = wordsOf(facts, skus);
  const ordinary = ordinaryWords(name, skus, categories, category1);
  // The bare name and the form's title count as used, so neither can come back as the new title.
  const others = [name, title, ...usedTitles(link, sidecar)];
  const parts = partsOf(name, categories);
  // What a confirmed fact calls the product stays whole as long as there is room for it.
  for (const { product, words: named } of prepared ? [{ product: name, words: [] }, parts] : [parts]) {
    // The order matters: unlikeTitle tries these words as beginnings from the front, and drops one
    // that repeats an earlier one.
    const told = [...named, ...words.map(({ text }) => text)];
    const text = unlikeTitle({ product, told, ordinary }, others);
    // An empty text means that nothing fitted, and the loop goes on to the shorter product, if
    // there is one. The analysis names the short product even when the title has the whole name.
    if (text) return { text, analysis: analysisOf(form, facts, parts.product, words) };
  }
  throw refuse('没有写出新的标题', 'no_title');
}

/**
 * Covers all rounds of the same product and every version in them, including those of this link,
 * so a regenerated title also differs from the link's own earlier ones.
 */
function usedTitles({ plan_id }: StoredLink, { records }: Sidecar): string[] {
  const rounds = readRounds(records);
  const product = rounds.find(round => round.plan_id === plan_id)?.parent_record_id;
  return rounds
    .filter(({ parent_record_id }) => parent_record_id === product)
    .flatMap(round => linksOf(records, round))
    .flatMap(({ title }) => title.versions.map(({ text }) => text));
}

/**
 * Describes the material, not the finished text: a word is listed here even if the title had no
 * room for it.
 */
function analysisOf(
  form: DraftForm,
  facts: ProductFact[],
  product_type: string,
  words: ProductWord[],
): TitleAnalysis {
  const about = (...topics: Topic[]) =>
    words.filter(({ topic }) => topics.includes(topic)).map(({ text }) => text);
  return {
    product_type,
    brand: form.brand ?? '',
    category: categoryNames(form).filter(Boolean).join(' → '),
    attributes: facts.map(({ field, value }) => `${field}：${factPieces(value).join('；')}`),
    core_keywords: about('feature', 'material'),
    audiences: about('buyer'),
    uses: about('use'),
  };
}

export function workOnTitle(link: StoredLink, content: TitleWork): StoredLink {
  switch (content.operation) {
    case 'regenerate':
      return beginTitle(link);
    // A title costs nothing by itself, so one that is missing is simply written again.
    case 'query_origin':
      // Unlike 'regenerate', this leaves a completed title alone and returns the same object.
      return link.title.status.status === 'completed' ? link : beginTitle(link);
    case 'switch': {
      const version = link.title.versions.find(({ version_id }) => version_id === content.version_id);
      if (!version) throw refuse('这个标题已不在历史版本里', 'not_found');
      return { ...link, title: withTitle(link.title, version) };
    }
    default:
      throw refuse('不支持的标题操作', 'invalid_payload');
  }
}

/** The title is written when its turn comes. The one before stays until then. */
export function beginTitle(link: StoredLink): StoredLink {
  const title = { ...link.title, status: { status: 'waiting', error: '' } as const };
  return { ...begin(link, ['title']), title };
}

export function withTitle(title: StoredLink['title'], version: TitleVersion): StoredLink['title'] {
  const { version_id, text } = version;
  const isKnown = title.versions.some(known => known.version_id === version_id);
  // The mark is left out of the copy, so it doesn't outlive the change of title.
  const { is_outdated: _, ...current } = title;
  return {
    ...current,
    versions: isKnown ? title.versions : [...title.versions, version],
    current_title: text,
    current_version_id: version_id,
    status: { status: 'completed', error: '' },
  };
}

/** What the seller has typed waits until they adopt it. */
export function decideOnTitle(
  link: StoredLink,
  content: { operation: 'stage' | 'save_and_adopt' | 'discard'; title?: string },
  { records }: Sidecar,
): StoredLink {
  const { staged, ...title } = link.title;
  switch (content.operation) {
    case 'stage': {
      // The text is required a second time because trimming can leave nothing of it.
      const text = requiredText({ title: checked(requiredText(content, 'title')).trim() }, 'title');
      return { ...link, title: text === title.current_title ? title : { ...title, staged: text } };
    }
    case 'discard':
      return { ...link, title };
    case 'save_and_adopt': {
      // With nothing staged, the link stays the same object and no id is taken.
      if (staged === undefined) return link;
      // A typed title has no analysis, since it wasn't put together from facts.
      const version = { version_id: records.nextId('title-'), text: staged, analysis: null };
      return { ...link, title: withTitle(title, version) };
    }
    default:
      throw refuse('不支持的标题操作', 'invalid_payload');
  }
}

function checked(title: string): string {
  try {
    return typedTitle(title);
  } catch (error) {
    throw refuse(messageOf(error), 'invalid_title');
  }
}
