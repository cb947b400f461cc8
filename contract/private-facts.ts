import { factText } from './fact-texts.ts';

/**
 * Sellers note among the facts of a product what is for them alone: what they pay, whom they call, what came back. Neither buyers
 * nor strangers learn it, from an image or otherwise.
 */

/** Sellers count with these. */
export const MEASURE = '[个只件条支张片把块根瓶包盒袋箱罐桶台套双对副份本卷颗粒顶]';
/** "19.9元" and "活动价", but neither "价格标签" nor "面饼4块". */
const MONEY =
  /[¥￥]|\d\s*(?:元(?![素硬纸])|块[钱\d])|(?<!评)价格?(?![值标牌签贴夹枪比格])|便宜|优惠|打[\d.]+折/;
/** "小号拿41", "涨到79" and "3.8一瓶", but neither "进口316不锈钢" nor "收纳30双". */
const PAID = new RegExp(
  `\\d[一每](?:${MEASURE}|[斤公米])|[拿批卖报赚贵收进涨](?:到|了|的是)?\\s*\\d[\\d.]*(?![\\d.]|\\s*(?:[a-z%℃°米厘毫公分斤克吨升寸天年月周日小秒度次倍层]|${MEASURE}))`,
  'i',
);
/** "微信chenbag88", but neither "支持微信支付" nor "手机iPhone15". */
const CONTACT =
  /https?:|www\.|(?<!\d)1[3-9]\d(?:[ -]?\d){8}(?!\d)|(?<!\d)0\d{2,3}-\d{7}|(?:微信号?|(?<![a-z])[vw]x)[：:\s]*[a-z][\w-]{5}|qq\D{0,3}\d{6}|旺旺/i;
const TRADE =
  /[拿进补断缺发囤供]货|供应商|厂家(?![保质])|货源|代发|批发|起[批订]|混批|库存|外箱|运费|包邮|成本|利润|佣金|(?<![\d.])1688(?![\d.a-z])|(?:旗舰|专营|专卖)店/;
/** Said to whoever writes or draws. "特别说明" isn't, and a pen can say "不能写在玻璃上". */
const REMARK = /(?:(?<![特分区级性识类个辨告差派鉴])别|勿|不要|不能|不用|先不)再?(?:写(?!在)|说|提[到这它])/;

/** "别写这个" goes with its whole sentence: nobody can print the rest of it. */
export function isRemark(text: string): boolean {
  return REMARK.test(text);
}

/** Whether a line of a fact is for others. */
export function isForBuyers(line: string): boolean {
  return ![MONEY, PAID, CONTACT, TRADE, REMARK].some(words => words.test(line));
}

/** Under such a name, nothing is told that could speak for the product. */
const PRIVATE_NAME =
  /价|(?<!免)费|货(?!架)|厂|店|卖(?!点)|批发|上[架新]|同行|[退返]|评|客[户服]|供应|公司|商家|成本|利润|佣金|库存|来源|链接|网址|联系|快递|物流|电话|微信|旺旺|地址/;
/** A fact holds next year as well. It points at nothing, and knows nobody. An opinion is none. */
const DOUBTFUL =
  /[我咱]|[那这](?!么)|客[户服人]|老板|同行|隔壁|有人说|群里|[去今明]年|[上下本]个?[月周]|月[底初]|现在|最近|目前|最(?![大小高低长短多少])/;

export function hasPrivateName({ field }: { field: string }): boolean {
  return PRIVATE_NAME.test(field);
}

/** Whether a fact that the seller has named freely is a note of their own. When in doubt it is: that costs less than telling it. */
export function isNote(fact: { field: string; value?: unknown }): boolean {
  const text = factText(fact.value);
  return hasPrivateName(fact) || DOUBTFUL.test(text) || !isForBuyers(text);
}

/** Under these names, sellers praise the product. */
export const FEATURE_NAME = /特[点色性]|卖点|功[能效]|优[点势]|好处|亮点/;
