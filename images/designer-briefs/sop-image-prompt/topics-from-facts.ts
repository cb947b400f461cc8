import type { ImageFact } from '../../../contract/images/planned-image.ts';
import { factSentences, says } from '../../../contract/products/fact-pieces.ts';
import { TOLD_WHOLE, TOPIC_ORDER } from '../../design/sop-image-director/fact-topics.ts';
import { grouped, type Message, MOST_LINES, messagesOf } from '../../design/sop-image-director/messages.ts';
import { ROLE_LABELS } from '../../design/sop-image-director/roles.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { HERO_TITLES, type Idea } from './picture-descriptions.ts';
import type { Brief } from './sort-typed-wishes.ts';

/** Of what the seller has typed. More never stands on images, and it would take long to compare. */
const MOST_SENTENCES = 60;
const LONGEST_SENTENCE = 200;
/** Of a sentence on one image. */
const MOST_PARTS = 3;

/** All that images can say of a product, in the order in which buyers read it. The first one introduces it. */
export function toldIdeas(kind: 'main' | 'detail', product: ToldProduct, brief: Brief): Idea[] {
  const facts = factsOf(product, brief);
  const { points, features, topics } = messagesOf(facts, [], []);
  // Half of a sentence says less than all of it. A long one is a list.
  const sentences = facts.flatMap(({ value }) => factSentences(value));
  const sentenceOf = ({ lines: [line = ''] }: Message) => sentences.find(text => text.includes(line));
  const praise = [...Map.groupBy([...points, ...features], sentenceOf).values()].flatMap(parts =>
    parts.length <= MOST_PARTS ? grouped(parts, MOST_PARTS) : parts,
  );
  const pieces = TOPIC_ORDER.flatMap(topic =>
    TOLD_WHOLE.includes(topic) ? grouped(topics[topic], MOST_LINES) : topics[topic],
  );
  // That a packet of tea is one packet of tea needs no image.
  const isObvious = ({ role, lines }: Message) => role === 'package' && lines.length === 1;
  const told = [...praise, ...pieces].filter(message => !isObvious(message));
  return [
    { role: 'hero', title: HERO_TITLES[kind], lines: [] },
    ...told.map(({ role, lines }) => ({ role, lines, title: ROLE_LABELS[role] })),
  ];
}

/** What holds for all SKUs. What differs from one to the next is told with each of them. */
function factsOf({ facts, skus }: ToldProduct, { benefits, usage, contents }: Brief): ImageFact[] {
  const [inPackage = '', ...others] = new Set(skus.map(({ contents }) => contents));
  const typed = {
    特点: newTo(facts, benefits),
    用途: newTo(facts, usage),
    包装清单: newTo([], contents || (others.length > 0 ? '' : inPackage)),
  };
  return [
    ...Object.entries(typed)
      .filter(([, value]) => value !== '')
      .map(([field, value]) => ({ id: `typed-${field}`, status: 'confirmed', field, value }) as const),
    ...facts.filter(({ only }) => only.length === 0),
  ];
}

/** The program suggests some sentences that only repeat a fact: "适合春夏". */
function newTo(facts: ToldProduct['facts'], text = ''): string {
  const isFact = (sentence: string) =>
    facts.some(({ field, value }) =>
      says(value, sentence.replace(`${field}：`, '').replace(/^适合|都合适$/g, '')),
    );
  return factSentences(text)
    .slice(0, MOST_SENTENCES)
    .filter(sentence => sentence.length <= LONGEST_SENTENCE && !isFact(sentence))
    .join('；');
}
