import { factSentences, says } from '../../../contract/fact-pieces.ts';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ImageFact } from '../../../contract/image-suite.ts';
import { NAME_FIELD, TOLD_WHOLE, TOPIC_ORDER } from '../../design/sop-image-director/fact-topics.ts';
import { grouped, type Message, MOST_LINES, messagesOf } from '../../design/sop-image-director/messages.ts';
import { ROLE_LABELS } from '../../design/sop-image-director/roles.ts';
import type { Idea } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';

/** Of what the seller has typed. More never stands on images, and it would take long to compare. */
const MOST_SENTENCES = 60;
const LONGEST_SENTENCE = 200;

/** All that images can say of a product, in the order in which buyers read it. The first one introduces it. */
export function toldIdeas(
  kind: 'main' | 'detail',
  product: ToldProduct,
  settings: Pick<ImagePromptSettings, 'benefits' | 'contents' | 'usage'>,
): Idea[] {
  const { points, features, topics } = messagesOf(factsOf(product, settings), [], []);
  const pieces = TOPIC_ORDER.flatMap(topic =>
    TOLD_WHOLE.includes(topic) ? grouped(topics[topic], MOST_LINES) : topics[topic],
  );
  // That a packet of tea is one packet of tea needs no image.
  const isObvious = ({ role, lines }: Message) => role === 'package' && lines.length === 1;
  return [
    { role: 'hero', title: kind === 'main' ? '标准主图' : '商品总览', lines: [] },
    ...[...points, ...features, ...pieces]
      .filter(told => !isObvious(told))
      .map(({ role, lines }) => ({ role, lines, title: ROLE_LABELS[role] })),
  ];
}

function factsOf(
  { name, facts, skus }: ToldProduct,
  { benefits, usage, contents }: Pick<ImagePromptSettings, 'benefits' | 'contents' | 'usage'>,
): ImageFact[] {
  const general = facts.filter(({ only }) => only.length === 0);
  // What differs from SKU to SKU is told with each of them.
  const packages = new Set(skus.map(sku => sku.contents));
  const inPackage = factSentences(contents || (packages.size === 1 ? [...packages][0] : ''));
  const typed = [
    [NAME_FIELD, name],
    ['特点', forImages(newTo(facts, benefits))],
    ['用途', forImages(newTo(facts, usage))],
    ['包装清单', inPackage.length === 1 ? forImages(inPackage) : []],
  ] as const;
  return [
    ...typed
      .map(([field, value]) => ({ field, value: [value].flat().join('；') }))
      .filter(({ value }) => value !== '')
      .map(fact => ({ ...fact, id: `typed-${fact.field}`, status: 'confirmed' as const })),
    ...general,
  ];
}

function forImages(sentences: string[]): string[] {
  return sentences.filter(({ length }) => length <= LONGEST_SENTENCE).slice(0, MOST_SENTENCES);
}

/** What the seller has typed, sentence by sentence. The program suggests some that only repeat a fact: "适合春夏". */
export function newTo(facts: ToldProduct['facts'], text = ''): string[] {
  const isFact = (sentence: string) =>
    facts.some(({ field, value }) =>
      says(value, sentence.replace(`${field}：`, '').replace(/^适合|都合适$/g, '')),
    );
  return factSentences(text).filter((sentence, index) => index >= MOST_SENTENCES || !isFact(sentence));
}
