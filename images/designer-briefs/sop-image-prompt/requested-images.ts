import type { ImageFact } from '../../../contract/images/planned-image.ts';
import { factPieces, factSentences } from '../../../contract/products/fact-pieces.ts';
import { topicOf } from '../../design/sop-image-director/fact-topics.ts';
import { readableLines } from '../../design/sop-image-director/readable-lines.ts';
import { nameIn } from './exported-photo-names.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { nameOf, photosNamedIn } from './main-and-named-photos.ts';
import { meant } from './named-in-texts.ts';
import type { Idea } from './picture-descriptions.ts';
import { type Brief, REQUEST } from './sort-typed-wishes.ts';

/** "车型按对照表抄", but not "尺寸不写在图上". */
const COPIED = /(?<![不别勿][要用]?照?)[抄照写标准]/;
/** "尺码图", and what belongs on it behind a colon. */
const NAMED = /一?[张屏](?:讲|[写放](?!在))?([^，,：]{0,12}?)的?(?:[，,]|$|：(.*))/;

/** Behind the name of a fact: "码数图" and "码数怎么选" ask for it, and "颜色鲜艳" doesn't. */
const ASKED = /^(?:怎么|的?[图表]|$)/;

/** Images that the seller asks for, and tables that have to be copied. Each has to have a place. */
export function requestedIdeas(
  kind: 'main' | 'detail',
  { materials, photos, facts }: ToldProduct,
  { requests, placed, special, spec_notes, include_detail }: Brief,
): Idea[] {
  const documents = materials.filter(({ category }) => category === '资料');
  const sentences = [...requests, ...factSentences(special), ...factSentences(spec_notes)];
  const requested = sentences.map((sentence): Idea | undefined => {
    const own = include_detail && !sentence.includes('主图') ? 'detail' : 'main';
    const [source] = meant(sentence, documents, nameOf);
    if (own !== kind || !(REQUEST.test(sentence) || (source && COPIED.test(sentence)))) return undefined;
    const told = toldIdea(sentence, facts);
    if (told.lines.length > 0) return told;
    const [shown = photos[0]] = source ? [source] : photosNamedIn(sentence, photos);
    return {
      role: 'dimensions',
      lines: [],
      picture: sentence,
      photos: shown ? [shown] : [],
      title: told.title || (source ? nameOf(source) : '卖家要的图'),
      ...(source && { text_source: `照“${nameIn(source)}”抄写` }),
    };
  });
  // "最后一张写保养" wants no care on an image of sizes.
  const last = placed
    .filter(wish => wish.kind === kind && wish.index === Number.POSITIVE_INFINITY)
    .map(({ text }): Idea => ({ ...toldIdea(text, facts), is_last: true }));
  return [...requested, ...last.filter(({ lines }) => lines.length > 0)].filter(idea => idea !== undefined);
}

/** What the seller dictates, or else what is known of what they name. */
function toldIdea(sentence: string, facts: ToldProduct['facts']): Idea {
  const [, title = '', dictated = ''] = NAMED.exec(sentence) ?? [];
  const restOf = (field: string) => (field.length > 1 ? title.split(field)[1] : undefined);
  // What holds for some SKUs alone is told with them.
  const named = facts.find(({ field, only }) => only.length === 0 && ASKED.test(restOf(field) ?? '-'));
  const fact: ImageFact =
    dictated || !named ? { id: '', status: 'confirmed', field: title, value: dictated } : named;
  const topic = title.startsWith('教') ? 'steps' : topicOf(fact);
  const role = topic ?? 'benefit';
  const lines = dictated ? factPieces(dictated) : readableLines(role, fact).lines;
  return { role, title, lines };
}
