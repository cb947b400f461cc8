import { factPieces, factSentences } from '../../../contract/fact-pieces.ts';
import { topicOf } from '../../design/sop-image-director/fact-topics.ts';
import { nameIn } from './materials.ts';
import { meant } from './named.ts';
import { nameOf, photosNamedIn } from './photos.ts';
import type { Idea } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';
import { type Brief, REQUEST } from './typed.ts';

/** They come before all others. */
const MOST_REQUESTED = 10;
/** "车型按对照表抄". */
const COPIED = /[抄照写标准]/;
/** "尺码图", and what belongs on it behind a colon. */
const NAMED = /一?[张屏]([^，,：]{1,12}?)的?(?:[，,]|$|：(.*))/;

/** Images that the seller asks for, and tables that have to be copied. Each has to have a place. */
export function requestedIdeas(
  kind: 'main' | 'detail',
  { materials, photos }: ToldProduct,
  { requests, special, spec_notes, include_detail }: Brief,
): Idea[] {
  const documents = materials.filter(({ category }) => category === '资料');
  const requested = [...requests, ...factSentences(special), ...factSentences(spec_notes)].flatMap(
    (sentence): Idea[] => {
      const own = include_detail && !sentence.includes('主图') ? 'detail' : 'main';
      const [source] = meant(sentence, documents, nameOf);
      const isAsked = REQUEST.test(sentence) || (source && COPIED.test(sentence));
      if (!isAsked || own !== kind) return [];
      const [, name, told = ''] = NAMED.exec(sentence) ?? [];
      const title = name ?? (source ? nameOf(source) : '卖家要的图');
      const named = photosNamedIn(sentence, photos);
      const lines = factPieces(told);
      if (lines.length > 0)
        return [
          {
            role: topicOf({ id: '', status: 'confirmed', field: title, value: told }) ?? 'benefit',
            title,
            lines,
          },
        ];
      return [
        {
          ...{ role: 'dimensions', title, lines, picture: sentence },
          ...(source && { text_source: `照“${nameIn(source)}”抄写` }),
          photos: source ? [source] : named.length > 0 ? named : photos.slice(0, 1),
        },
      ];
    },
  );
  return requested.slice(0, MOST_REQUESTED);
}
