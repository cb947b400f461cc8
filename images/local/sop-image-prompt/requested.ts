/*
 * Turns the seller's typed sentences into image ideas for either the main or the detail images. A
 * sentence counts when it matches REQUEST, or when it names a document and asks for copying.
 * Content behind a colon becomes the lines of the idea; without any, the sentence itself becomes
 * the picture, with at most one photo to go by.
 */
import { factPieces, factSentences } from '../../../contract/fact-pieces.ts';
import { topicOf } from '../../design/sop-image-director/fact-topics.ts';
import { nameIn } from './materials.ts';
import { meant } from './named.ts';
import { nameOf, photosNamedIn } from './photos.ts';
import type { Idea } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';
import { type Brief, REQUEST } from './typed.ts';

/** "车型按对照表抄", but not "尺寸不写在图上". */
const COPIED = /(?<![不别勿][要用]?照?)[抄照写标准]/;
/** "尺码图", and what belongs on it behind a colon. */
const NAMED = /一?[张屏]([^，,：]{1,12}?)的?(?:[，,]|$|：(.*))/;

/** Images that the seller asks for, and tables that have to be copied. Each has to have a place. */
export function requestedIdeas(
  kind: 'main' | 'detail',
  { materials, photos }: ToldProduct,
  { requests, special, spec_notes, include_detail }: Brief,
): Idea[] {
  const documents = materials.filter(({ category }) => category === '资料');
  const sentences = [...requests, ...factSentences(special), ...factSentences(spec_notes)];
  // Without detail images, each sentence belongs to 'main'; with them, only one containing 主图
  // does, so no sentence serves both kinds. For “一张尺码图：S，M”, NAMED gives the title 尺码图 and leaves
  // “S，M” to be split into lines.
  const requested = sentences.map((sentence): Idea | undefined => {
    const own = include_detail && !sentence.includes('主图') ? 'detail' : 'main';
    const [source] = meant(sentence, documents, nameOf);
    if (own !== kind || !(REQUEST.test(sentence) || (source && COPIED.test(sentence)))) return undefined;
    const [, name, told = ''] = NAMED.exec(sentence) ?? [];
    const title = name ?? (source ? nameOf(source) : '卖家要的图');
    const lines = factPieces(told);
    const topic = topicOf({ id: '', status: 'confirmed', field: title, value: told });
    if (lines.length > 0) return { role: topic ?? 'benefit', title, lines };
    const [shown = photos[0]] = source ? [source] : photosNamedIn(sentence, photos);
    return {
      ...{ role: 'dimensions', title, lines, picture: sentence, photos: shown ? [shown] : [] },
      ...(source && { text_source: `照“${nameIn(source)}”抄写` }),
    };
  });
  return requested.filter(idea => idea !== undefined);
}
