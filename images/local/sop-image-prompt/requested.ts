import { parse } from 'node:path';
import { factSentences } from '../../../contract/fact-pieces.ts';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { nameIn } from './materials.ts';
import { generalPhotos } from './photos.ts';
import type { Idea } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';

/** "做一张尺码图". Its name, if it has one. */
const REQUEST = /(?<![不别勿先每][^，,]{0,6})[做加画]一?[张屏]([^，,。；;\s]{0,8}图)?/;

/** They come before all others. */
const MOST_REQUESTED = 10;

/** Images that the seller asks for among the other wishes. Each has to have a place. */
export function requestedIdeas(
  kind: 'main' | 'detail',
  { materials, photos }: ToldProduct,
  { special, spec_notes, photo_notes, include_detail }: ImagePromptSettings,
): Idea[] {
  const sentences = [special, spec_notes, photo_notes].flatMap(factSentences);
  const requested = sentences.flatMap((sentence): Idea[] => {
    const request = REQUEST.exec(sentence);
    const own = include_detail && !sentence.includes('主图') ? 'detail' : 'main';
    if (!request || own !== kind) return [];
    const named = materials.filter(({ name }) => {
      const stem = parse(name).name;
      return stem.length > 1 && sentence.includes(stem);
    });
    const [source] = named.filter(({ shows_product }) => !shows_product);
    return [
      {
        ...{ role: 'dimensions', title: request[1] ?? '卖家要的图', lines: [], picture: sentence },
        ...(source && { text_source: `照“${nameIn(source)}”抄写` }),
        photos: named.length > 0 ? named : generalPhotos(photos),
      },
    ];
  });
  return requested.slice(0, MOST_REQUESTED);
}
