import type { ImageFact, ImageRole, PlanningSource, SellingPoint } from '../../../contract/image-suite.ts';
import { factPieces } from '../fact-pieces.ts';
import { factText } from '../fact-texts.ts';
import { actionIn, isSupported } from './claims.ts';
import {
  FEATURE_WORDS,
  isAbout,
  NAME_FIELD,
  roleOf,
  TOLD_WHOLE,
  TOPICS,
  type Topic,
  topicsOf,
} from './roles.ts';

/** What an image says, and the facts that prove it. */
export interface Message {
  role: ImageRole;
  lines: string[];
  facts: ImageFact[];
  point?: SellingPoint;
  /** What the image shows when it has no lines. */
  subject?: string;
  /** The lines as they are compared with those of other images. */
  keys: string[];
}

/** Everything that the images of a product can say. Each message has one line. */
export interface Messages {
  name: Message | undefined;
  /** The last character of the name. It says what the product is, so other texts have it without being alike. */
  noun: string;
  /** Selling points, those with an action first. */
  points: Message[];
  /** Features that no selling point speaks of. */
  features: Message[];
  topics: Record<Topic, Message[]>;
  /** What is known of photos that show a part of the product. */
  parts: Message[];
  /** Texts that no image can show, with the reason, by the role that they would fill. */
  unreadable: { role: ImageRole; reason: string }[];
}

/** In characters; two narrow ones need the room of one Chinese character. */
const LONGEST_LINE = 20;
const MOST_TEXT = 60;
/** On a detail image. */
export const MOST_LINES = 6;

/** A SKU's text is shown as it is, as long as it can be read at all. */
export function fitsImage(text: string): boolean {
  return room(text) <= MOST_TEXT;
}

export function messagesOf(
  facts: ImageFact[],
  sellingPoints: SellingPoint[],
  sources: PlanningSource[],
): Messages {
  const unreadable: Messages['unreadable'] = [];
  const ofFacts = (role: Topic | 'benefit', fitting: ImageFact[]) =>
    fitting.flatMap(fact => {
      const source = `商品事实“${fact.field}”`;
      const pieces = factPieces(fact.value);
      const readable = pieces.filter(isReadable);
      const unread =
        (TOLD_WHOLE.includes(role) && pieces.find(isTooLong)) || (readable.length === 0 && pieces[0]);
      if (unread) {
        unreadable.push({ role, reason: whyUnreadable(source, unread) });
        return [];
      }
      return readable.map(piece => message(role === 'benefit' ? role : roleOf(role, piece), [piece], [fact]));
    });

  const adopted = sellingPoints.filter(point => isSupported(point, facts));
  const features = facts.filter(fact => isAbout(fact, FEATURE_WORDS));
  const points = adopted.flatMap(point => {
    const text = factText(point.text);
    if (isReadable(text)) return message('benefit', [text], named(facts, point), point);
    unreadable.push({ role: 'benefit', reason: whyUnreadable('卖点', text) });
    return [];
  });
  const name = facts.find(fact => isName([fact]) && factText(fact.value) !== '');
  const noun = factText(name?.value).slice(-1);
  const said = ofFacts('benefit', features);
  const isAction = ({ lines: [text = ''] }: Message) => actionIn(text) !== undefined;
  const actions = said.filter(isAction).filter(action => !isShown(action, points, noun));
  const ordered = [...points, ...actions];
  const topics = Object.keys(TOPICS) as Topic[];
  const stated = topics.flatMap(topic =>
    ofFacts(
      topic,
      facts.filter(fact => topicsOf(fact).includes(topic)),
    ),
  );
  return {
    name: name && nameMessage(name),
    noun,
    points: [...ordered.filter(isAction), ...ordered.filter(point => !isAction(point))],
    features: said.filter(feature => !isAction(feature)),
    topics: Object.fromEntries(
      topics.map(topic => [topic, distinct(stated.filter(({ role }) => role === topic))]),
    ) as Messages['topics'],
    parts: sources
      .filter(({ role }) => role === 'product_detail')
      .flatMap(({ asset_id }) =>
        ofFacts(
          'detail',
          // A photo of the package shows no part of the product.
          facts.filter(fact => photoOf(fact) === asset_id && !topicsOf(fact).includes('package')),
        ),
      )
      .filter(({ role }) => role === 'detail'),
    unreadable,
  };
}

/** A fact can be about two topics, and two facts can say the same. */
function distinct(messages: Message[]): Message[] {
  const said = new Set<string>();
  return messages.filter(({ keys }) => !said.has(keys.join()) && said.add(keys.join()));
}

export function message(role: ImageRole, lines: string[], facts: ImageFact[], point?: SellingPoint): Message {
  return { role, lines, facts, ...(point && { point }), keys: lines.map(key) };
}

/** The name, unless it is one of those long ones that are made for search. */
function nameMessage(name: ImageFact): Message {
  const text = factText(name.value);
  const named = message('detail', [text], [name]);
  return isReadable(text) ? named : { ...named, lines: [] };
}

/** Whether an image introduces the product by its name. */
export function isName([first]: ImageFact[]): boolean {
  return first?.field === NAME_FIELD;
}

/** The photo that shows what a fact says. */
export function photoOf({ structured }: ImageFact): unknown {
  return (structured as { asset_id?: unknown } | null | undefined)?.asset_id;
}

/** The facts that a selling point names. */
export function named(facts: ImageFact[], { fact_ids }: Pick<SellingPoint, 'fact_ids'>): ImageFact[] {
  return facts.filter(({ id }) => fact_ids?.includes(id));
}

/** Whether other images say the same already, perhaps in other words. */
export function isShown(message: Message, others: Message[], noun: string): boolean {
  return message.keys.every(own =>
    others.some(other =>
      other.keys.some(key => isAlike(own, key) || (isRetold(message, other) && share(own, key, noun))),
    ),
  );
}

/** A selling point retells a fact. */
function isRetold(one: Message, other: Message): boolean {
  return !one.point !== !other.point && one.facts.some(fact => other.facts.includes(fact));
}

/** Messages that belong together, on as few images as have room for them. */
export function grouped(messages: Message[], mostLines: number): Message[] {
  const groups: Message[][] = [];
  for (const next of messages.filter(({ lines }) => lines.length <= mostLines)) {
    const group = groups.at(-1);
    const lines = [...(group ?? []), next].flatMap(({ lines }) => lines);
    if (group && lines.length <= mostLines && fitsImage(lines.join(''))) group.push(next);
    else groups.push([next]);
  }
  return groups.map(group => {
    const facts = new Set(group.flatMap(({ facts }) => facts));
    const lines = group.flatMap(({ lines }) => lines);
    return message((group[0] as Message).role, lines, [...facts]);
  });
}

/** Why an image can't show the lines. */
export function flaw(lines: string[]): string | undefined {
  const unreadable = lines.find(line => !isReadable(line));
  if (unreadable) return whyUnreadable('文案', unreadable);
  return fitsImage(lines.join('')) ? undefined : `图上文字共超过${MOST_TEXT}字，买家看不清，请减少几行`;
}

function isReadable(text: string): boolean {
  return !isTooLong(text) && !isBare(text);
}

function isTooLong(text: string): boolean {
  return room(text) > LONGEST_LINE;
}

/** Numbers, marks and answers to a question that the image doesn't show. */
function isBare(text: string): boolean {
  return /^(?:[\d\s\p{P}\p{Sm}]*|[是否有无]|暂无|没有|其[他它])$/u.test(text);
}

function whyUnreadable(source: string, text: string): string {
  if (isBare(text)) return `${source}只写了“${text}”，买家看不懂，请补上名称和单位`;
  const start = [...text].slice(0, 10).join('');
  return `${source}“${start}…”太长，图上看不清，请拆成${LONGEST_LINE}字以内的短句`;
}

function room(text: string): number {
  return [...text].reduce((sum, letter) => sum + (letter < '\u2e80' ? 0.5 : 1), 0);
}

function key(line: string): string {
  return line.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

function isAlike(one: string, other: string): boolean {
  if (one === other) return true;
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short.length > 1 && /\p{Script=Han}/u.test(short) && long.includes(short);
}

/** Characters that say too little to tell what a sentence is about. */
const COMMON = /[可不的无免一二三有用能好更最易多大小上下个时了在也就开]/g;

function share(one: string, other: string, noun: string): boolean {
  const letters =
    one
      .replace(COMMON, '')
      .replaceAll(noun, '')
      .match(/\p{Script=Han}/gu) ?? [];
  return letters.length === 0 || letters.some(letter => other.includes(letter));
}
