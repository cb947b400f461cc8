import { extname } from 'node:path';
import { factSentences } from '../../../contract/fact-pieces.ts';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { nameIn } from './materials.ts';
import type { Idea } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';

/** "做一张尺码图". Its name, if it has one. */
const REQUEST = /(?<![不别先])(?:[做加画放配]|要有)一?[张屏]([^，,。；;\s]{0,8}图)?/;

/** Images that the seller asks for among the other wishes. Each has to have a place. */
export function requestedIdeas(
  kind: 'main' | 'detail',
  { materials }: ToldProduct,
  { special, spec_notes, photo_notes, include_detail }: ImagePromptSettings,
): Idea[] {
  return [special, spec_notes, photo_notes].flatMap(factSentences).flatMap((sentence): Idea[] => {
    const request = REQUEST.exec(sentence);
    const own = include_detail && !sentence.includes('主图') ? 'detail' : 'main';
    if (!request || own !== kind) return [];
    const named = materials.filter(({ name }) => sentence.includes(name.slice(0, -extname(name).length)));
    const [source] = named.filter(({ shows_product }) => !shows_product);
    return [
      {
        ...{ role: 'dimensions', title: request[1] ?? '另外要的图', lines: [], picture: sentence },
        text_source: source ? `照“${nameIn(source)}”抄写` : '照卖家的要求和商品资料写',
        ...(named.length > 0 && { photos: named }),
      },
    ];
  });
}
