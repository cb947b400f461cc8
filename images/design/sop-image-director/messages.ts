import type {
  ImageFact,
  ImageRole,
  PlanningSource,
  SellingPoint,
} from '../../../contract/images/planned-image.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { factSentences, says } from '../../../contract/products/fact-pieces.ts';
import { isForBuyers } from '../../../contract/products/private-facts.ts';
import { actionIn, factsBehind, isSupported } from './claims.ts';
import { isFeature, isOwnNote, NAME_FIELD, roleOf, TOPIC_ORDER, type Topic, topicOf } from './fact-topics.ts';
import { fitsImage, isReadable, readableLines, whyUnreadable } from './readable-lines.ts';
import { type IsRetold, keyOf, retelling } from './repeated-texts.ts';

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

/** Everything that the images of a product can say, line by line. */
export interface Messages {
  name: Message | undefined;
  /** Selling points and features to be shown in action; those with an action come first. */
  points: Message[];
  /** The other features. */
  features: Message[];
  topics: Record<Topic, Message[]>;
  /** What is known of photos that show a part of the product. */
  parts: Message[];
  /** Why some of it can't stand on images, by the role that it would fill. */
  unreadable: { role: ImageRole; reason: string }[];
  isRetold: IsRetold;
}

/** "浙江台州", but not "入口有蜜甜". */
const LONGEST_WORD = 4;
/** "12000流明", but not "316不锈钢". */
const MEASURED = /^\D{0,2}[\d.]+\s*(?:[a-z%℃°]+|\p{Script=Han}{1,2})$/iu;

/** On a detail image. */
export const MOST_LINES = 6;

export function messagesOf(
  known: ImageFact[],
  sellingPoints: SellingPoint[],
  sources: PlanningSource[],
): Messages {
  const facts = known.filter(fact => !isOwnNote(fact));
  const unreadable: Messages['unreadable'] = [];
  const told = (role: Topic | 'benefit', about: (fact: ImageFact) => boolean) =>
    facts.filter(about).flatMap(fact => {
      const { lines, reason } = readableLines(role, fact);
      if (reason) unreadable.push({ role, reason });
      return lines.map(line => message(roleOf(role, line), [line], [fact]));
    });

  const name = facts.find(fact => isName([fact]) && factText(fact.value) !== '');
  const isRetold = retelling(factText(name?.value));
  const supported = sellingPoints.flatMap(point => {
    const text = factText(point.text);
    if (!isSupported(point, facts) || !isForBuyers(text)) return [];
    const behind = factsBehind(point, facts);
    if (behind.some(fact => onlyRepeats(text, fact))) return [];
    // "少掉屑；两面都能用" are two reasons to buy.
    const reasons = factSentences(text);
    if (reasons.length > 1 && behind.some(fact => isFeature(fact) && says(fact.value, text)))
      return reasons
        .filter(reason => isReadable('benefit', reason))
        .map(reason => message(roleOf('benefit', reason), [reason], behind));
    const role = roleOf('benefit', text);
    if (isReadable(role, text)) return message(role, [text], behind, point);
    unreadable.push({ role, reason: whyUnreadable(role, '卖点', text) });
    return [];
  });
  const isLimit = ({ role }: Message) => role === 'notice';
  const [warnings, adopted] = parted(supported, isLimit);
  const [limits, features] = parted(told('benefit', isFeature), isLimit);
  const [actions, others] = parted(features, feature => isAction(feature) && !isRetold(feature, adopted));
  const points = [...adopted, ...actions];

  const topicBy = new Map(facts.map(fact => [fact, topicOf(fact)]));
  const topics = TOPIC_ORDER.flatMap(topic => told(topic, fact => topicBy.get(fact) === topic));
  const stated = [...topics, ...warnings, ...limits];
  // A photo of the package shows no part of the product.
  const showsPart = (fact: ImageFact, photo: string) =>
    photoOf(fact) === photo && topicBy.get(fact) !== 'package';
  return {
    name: name && nameMessage(name),
    points: [...points.filter(isAction), ...points.filter(point => !isAction(point))],
    features: others,
    topics: Object.fromEntries(
      TOPIC_ORDER.map(topic => [topic, distinct(stated.filter(({ role }) => role === topic))]),
    ) as Messages['topics'],
    parts: sources
      .filter(({ role }) => role === 'product_detail')
      .flatMap(({ asset_id }) => told('detail', fact => showsPart(fact, asset_id)))
      .filter(({ role }) => role === 'detail'),
    unreadable,
    isRetold,
  };
}

export function message(role: ImageRole, lines: string[], facts: ImageFact[], point?: SellingPoint): Message {
  return { role, lines, facts, ...(point && { point }), keys: lines.map(keyOf) };
}

/** These facts have images of their own. */
const SHOWN_ANYWAY: Topic[] = ['material', 'usage', 'dimensions', 'steps', 'compatibility', 'package'];

const MISLEADING_ALONE: Topic[] = ['dimensions', 'steps', 'package'];

/** Whether a selling point says no more than a fact that is shown anyway: "材质：棉", "适合学生" or "写生、手账都合适". */
function onlyRepeats(text: string, fact: ImageFact): boolean {
  const topic = topicOf(fact);
  const row = text.replace(`${fact.field}：`, '');
  // Half of a row says something else.
  if (topic === 'specification' && row !== text) return row !== factText(fact.value);
  if (!topic || !SHOWN_ANYWAY.includes(topic) || readableLines(topic, fact).lines.length === 0) return false;
  const told = row.replace(/^适合|都合适$/, '');
  // Half of the steps isn't a selling point, but one quality of a material is.
  const isPart = told !== text || MISLEADING_ALONE.includes(topic);
  return isPart ? says(fact.value, told) : text === factText(fact.value);
}

/** "额定功率：1200W" and "浙江台州" may be worth telling, but nobody buys for them. */
export function isFigure({ lines: [text = ''], facts }: Message): boolean {
  return facts.some(fact => {
    const topic = topicOf(fact);
    const isRow = topic === 'specification' || topic === 'dimensions';
    const said = text.replace(`${fact.field}：`, '');
    return isRow && says(fact.value, said) && (said !== text || [...said].length <= LONGEST_WORD);
  });
}

/** Whether a figure has nothing for an image of its own. "茶汤：橙黄透亮" has. */
export function isBare(figure: Message): boolean {
  return isFigure(figure) && MEASURED.test(figure.lines[0]?.split('：').at(-1) ?? '');
}

/** What speaks for the product, in the order in which it does. */
export function praiseFirst({ points, features }: Pick<Messages, 'points' | 'features'>): Message[] {
  const [figures, praise] = parted(points, isFigure);
  return [...praise, ...features, ...figures];
}

function parted(messages: Message[], fits: (message: Message) => boolean): [Message[], Message[]] {
  return [messages.filter(fits), messages.filter(message => !fits(message))];
}

function isAction({ lines: [text = ''] }: Message): boolean {
  return actionIn(text) !== undefined;
}

/** A fact can be about two topics, and two facts can say the same. */
function distinct(messages: Message[]): Message[] {
  const said = new Set<string>();
  return messages.filter(({ keys }) => !said.has(keys.join()) && said.add(keys.join()));
}

/** The name, unless it is one of those long ones that are made for search. */
function nameMessage(name: ImageFact): Message {
  const text = factText(name.value);
  const named = message('detail', [text], [name]);
  return isReadable(named.role, text) ? named : { ...named, lines: [] };
}

/** Whether an image introduces the product by its name. */
export function isName([first]: Pick<ImageFact, 'field'>[]): boolean {
  return first?.field === NAME_FIELD;
}

/** The photo that shows what a fact says. */
export function photoOf({ structured }: Pick<ImageFact, 'structured'>): string | undefined {
  return structured?.asset_id;
}

/** Messages that belong together, on as few images as have room for them. */
export function grouped(messages: Message[], mostLines: number): Message[] {
  const groups: Message[][] = [];
  for (const next of messages) {
    const group = groups.at(-1);
    const lines = [...(group ?? []), next].flatMap(({ lines }) => lines);
    // The steps of two facts don't follow each other.
    const isOther = next.role === 'steps' && group?.[0]?.facts[0] !== next.facts[0];
    if (group && !isOther && lines.length <= mostLines && fitsImage(lines.join(''))) group.push(next);
    else groups.push([next]);
  }
  return groups.map(group => {
    const facts = new Set(group.flatMap(({ facts }) => facts));
    const lines = group.flatMap(({ lines }) => lines);
    return message((group[0] as Message).role, lines, [...facts]);
  });
}
