import { holdsFor, skuValues } from '../../contract/products/confirmed-facts.ts';
import {
  factPieces,
  factSentences,
  listMembers,
  withoutBrackets,
} from '../../contract/products/fact-pieces.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { FEATURE_NAME, isForBuyers, isNote } from '../../contract/products/private-facts.ts';
import { CLAIMS, FOR_NO_BUYER } from './words-never-written.ts';

export type KnownFact = Pick<ProductFact, 'field' | 'value'> & Partial<ProductFact>;
export type NamedSku = { id: string; value1: string; value2: string };

/** What buyers ask about a product. */
export const TOPICS = ['feature', 'material', 'use', 'buyer'] as const;
export type Topic = (typeof TOPICS)[number];

/** `paper`: licences, dates and addresses. The marketplace wants them, and no buyer asks for them. */
type FactTopic = Topic | 'notice' | 'paper' | 'other';

/** A word by which buyers find a product, such as "加厚" or "露营". */
export interface ProductWord {
  text: string;
  topic: Topic;
}

/** Sellers name their facts as they like, so a part of the name decides. The first one that fits counts. */
const FIELDS: [FactTopic, RegExp][] = [
  ['paper', /^是否|[厂企]|公司|生产|许可|批准|备案|证书|标准|上市|年份|[日效]期|地址|电话|联系|渠道|价|ISBN/],
  [
    'notice',
    /^不|^(?:千万|请)?[别勿](?![名称致])|[小当]心|注意|提[示醒]|警|禁|忌|安全|储存|保存|贮存|存放|洗|清洁|保养|护理|过敏/,
  ],
  [
    'other',
    /步骤|方法|方式|教程|安装|[玩用煮泡]法|(?<!吃)法$|怎么|包装|清单|配件|赠|售后|质保|保[质修]|退换|电压|能效/,
  ],
  [
    'other',
    /名称|书名|品牌|出版|作者|产地|货号|型号|编号|条码|颜色|色号|花色|尺[寸码]|规格|[车机]型|资料|备注|数量/,
  ],
  ['buyer', /人群|对象|谁|年龄|适龄|性别/],
  ['use', /场[景合所]|空间|(?<!功能)用途|吃法|(?<!好)用在|地[点方]|摆放|季节|^适[合用]/],
  ['material', /材[质料]|[面原用辅里布]料|成分|配料|填充/],
];

/** Only told in whole sentences: limits, warnings, care, and what a seller says to a buyer. */
const LIMIT = /[不无没勿禁慎忌]/;
const NOT_FOR_TITLES =
  /[不无没勿禁慎忌]|[的了是也就都能会得着过把被让使再又还更太请]|除.*外|(?<![约聚宴])会(?!议|客)|[我你他她它这那赠]|^[别含约见详有每像只仅]|^送(?![礼人长老女男朋亲])|适中|[以之]后|手洗|机洗|清洗|晾|熨|漂白|避免|远离|注意|说明/;
/** What the product is against. */
export const AGAINST =
  /拒绝|告别|减少|防止|预防|杜绝|避免|远离|降低|[消去清]除|抑制|赶走|吸附(?![力式])|过滤(?![棉网芯器])|分解/;
/** In "防止脱落、生锈、耐高温", "生锈" would stand alone in a title, whereas "耐高温" says something else. */
const MORE_AGAINST = new RegExp(
  `((?:${AGAINST.source})[^:：、+/，,；;。\\s]+)(?:[、+/\\s]+(?!${AGAINST.source}|[防免耐抗带可不无没勿禁慎忌]|加[厚宽大长])[^、+/，,；;。\\s]+)+`,
  'g',
);
const TITLE_WORD =
  /^(?=.*\p{Script=Han}.*\p{Script=Han}|[A-Z]+\p{Script=Han}$)[\p{Script=Han}A-Za-z\d.]{2,8}$/u;
/** "6小时" and "2节" need the name of their fact. */
const MEASURE =
  /^(?:[\d.]+\p{Script=Han}{1,2}|[一二两三四五六七八九十]+[节把片个件条只支包瓶盒块])$|\d(?:[公千]?[斤克]|岁|[厘毫]?米|小时|(?!D)[a-z])/iu;

/** Whole lists, as they stand on the package. */
export const INGREDIENTS = /^[配原]料/;

/** True, and no reason to buy. */
export const PLAIN =
  /^(?:.|塑料|塑胶|化纤|大众|(?:男女)?通用|其[他它]|所有人群?|(?:白砂|冰)?糖|白糖|(?:食用)?盐|饮用水|(?:食用)?植物油|(?:食品)?添加剂|食用香精)$/;
const SMALL_SHARE = /(?<!\d)[1-4]?\d(?:\.\d+)?%/;

const COLOURS = '黑白红橙黄绿蓝紫粉灰金银';
const LACKING = /[无不没][带含]?(\p{Script=Han})/gu;

/** What a fact is about. What isn't told elsewhere speaks for the product. */
export function topicOf({ field }: Pick<KnownFact, 'field'>): FactTopic {
  return FIELDS.find(([, names]) => names.test(field))?.[0] ?? 'feature';
}

/** The facts that hold for every SKU. What a source table says about its SKUs is only for the seller. */
export function factsForAll<Fact extends KnownFact>(facts: Fact[], skus: NamedSku[]): Fact[] {
  return facts.filter(fact => !fact.matrix && holdsFor(fact, skus));
}

/** Under a name of their own, sellers also note who delivers the product. */
export function isTold(fact: KnownFact): boolean {
  return topicOf(fact) !== 'feature' || FEATURE_NAME.test(fact.field) || !isNote(fact);
}

/** The words of the facts that are true of every SKU, those of each topic in the seller's order. */
export function wordsOf(facts: KnownFact[], skus: NamedSku[]): ProductWord[] {
  const { isOption, isGeneral } = skuNames(skus);
  return factsForAll(facts, skus).flatMap(fact => {
    const topic = topicOf(fact);
    if (topic === 'notice' || topic === 'paper' || topic === 'other' || !isTold(fact)) return [];
    const pieces = factPieces(fact.value.replace(MORE_AGAINST, '$1')).filter(isForBuyers);
    const members = pieces.flatMap(piece => membersOf(piece, topic));
    // "横线、方格、空白" is what one can choose from.
    if (members.some(isOption)) return [];
    // The first ingredient is what there is most of. Nobody searches for the salt in it.
    return (INGREDIENTS.test(fact.field) ? members.slice(0, 1) : members)
      .flatMap(titleWords)
      .filter(isGeneral)
      .map(text => ({ text, topic }));
  });
}

/** Places and people are complete in every list without a limit. Features aren't: "红、黄、蓝三色可选". */
function membersOf(piece: string, topic: Topic): string[] {
  const isSimple = (topic === 'use' || topic === 'buyer') && !LIMIT.test(piece);
  return isSimple ? piece.split('、') : listMembers(piece);
}

/** What the seller's own sentences say in short, such as "声音很小". */
export function wordsOfSentences(text: string, skus: NamedSku[]): ProductWord[] {
  const sentences = factSentences(text.replace(MORE_AGAINST, '$1')).filter(
    sentence => !LIMIT.test(sentence) && !FOR_NO_BUYER.test(sentence) && isForBuyers(sentence),
  );
  return sentences
    .flatMap(sentence => sentence.split(/[，,]/))
    .flatMap(titleWords)
    .filter(skuNames(skus).isGeneral)
    .map(text => ({ text, topic: 'feature' }));
}

/** "支架：铝合金（加厚）" says "铝合金", and "100%棉" is "纯棉". A small share of a material isn't worth a word. */
function titleWords(piece: string): string[] {
  if (NOT_FOR_TITLES.test(piece)) return [];
  return withoutBrackets(piece)
    .replace(/^.*[:：]/, '')
    .replace(/100%\s*纯?(?=\p{Script=Han})/u, '纯')
    .split(/[\s+/，,、]+/)
    .filter(word => !SMALL_SHARE.test(word))
    .map(word =>
      word
        .replace(/[\d.]+%|^采用|使用$|等$/g, '')
        .replace(/^家[里中庭]$/, '家用')
        .replace(/^可以/, '可'),
    )
    .filter(word => TITLE_WORD.test(word) && ![MEASURE, CLAIMS, PLAIN].some(words => words.test(word)));
}

/**
 * What the names of the SKUs say. A word that only some of them have, such as a colour, would promise it for the others. So
 * would "玻璃盖" while there is a SKU "无盖".
 */
export function skuNames(skus: NamedSku[]) {
  const names = skus.map(skuValues);
  const lacking = names.flatMap(name => [...name.matchAll(LACKING)].map(([, part = '']) => part));
  const isThere = (text: string) => !lacking.some(part => text.includes(part));
  const isOption = (text: string) => {
    const having = names.filter(name => name.includes(text)).length;
    return having > 0 && having < names.length;
  };
  const colours = [...COLOURS].filter(isOption);
  const isGeneral = (word: string) =>
    isThere(word) && !colours.some(colour => word.includes(colour)) && !pairsOf(word).some(isOption);
  return { isOption, isThere, isGeneral };
}

/** Whether a text has a word that stands in the other one already. Chinese words mostly have two characters. */
export function isRepeated(text: string, other: string): boolean {
  const people = [...'男女'].some(one => text.includes(one) && other.includes(one));
  return people || pairsOf(text).some(pair => other.includes(pair));
}

function pairsOf(text: string): string[] {
  const characters = [...text];
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}

/** The first entry of every list before the second one of any. */
export function inTurn<Entry extends object>(lists: Entry[][]): Entry[] {
  const longest = Math.max(0, ...lists.map(({ length }) => length));
  return Array.from({ length: longest }, (_, turn) => lists.flatMap(list => list[turn] ?? [])).flat();
}
