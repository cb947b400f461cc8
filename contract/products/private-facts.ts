import { factText } from './confirmed-facts.ts';

/**
 * Sellers note among the facts of a product what is for them alone: what they pay, whom they call, what came back. Neither buyers
 * nor strangers learn it, from an image or otherwise.
 */

/** Sellers count with these. */
export const MEASURE = '[个只件条支张片把块根瓶包盒袋箱罐桶台套双对副份本卷颗粒顶]';
/** "19.9元", "活动价" and "卖价32", but neither "价格标签" nor "单价栏" nor "面饼4块". */
const MONEY =
  /[¥￥]|\d\s*(?:元(?![素硬纸锂])|块[钱\d])|[一二两三四五六七八九\d]毛[一二三四五六七八九\d钱]|(?:代发|批发|拿货|出厂|成本|活动|清仓|档口|渠道|内部|客户|[特进底原涨降售卖批供])价|价格(?![标牌签贴夹枪表])|价[：:到是\s]*(?:\d|[一二两三四五六七八九十]+[块元百])|便宜|优惠|打[\d.]+折/;
/** "小号拿41", "涨到79" and "3.8一瓶", but neither "3进1出" nor "H7一对" nor "收纳30双". */
const PAID = new RegExp(
  `(?<![a-z\\d.])[\\d.]+[一每](?:${MEASURE}|[斤公米])|[拿批卖报赚贵收进涨](?:到|了|的是?)?\\s*(?=\\d)(?![\\d.]+(?:[-~到至][\\d.]+)?\\s*(?:[a-z%℃°米厘毫公分斤克吨升寸天年月周日小秒度次倍层出档挡折段级]|${MEASURE}))`,
  'i',
);
/** "微信chenbag88", but neither "支持微信支付" nor "手机iPhone15". */
const CONTACT =
  /https?:|www\.|(?<!\d)1[3-9]\d(?:[ -]?\d){8}(?!\d)|(?<!\d)0\d{2,3}-\d{7}|(?:微信号?|(?<![a-z])[vw]x)[：:\s]*[a-z][\w-]{5}|qq\D{0,3}\d{6}|旺旺号?[：:\s]*[a-z\d]|[加找]旺旺/i;
const TRADE =
  /[拿进补断缺发供]货(?![登单])|供应商|厂家(?![保质])|货源|代发|批发|起[批订]|混批|库存|外箱|运费(?!险)|包邮|成本|利润|佣金|(?<![\d.])1688(?![\d.a-z])|(?:旗舰|专营|专卖)店/;
/** Said to whoever writes or draws. "特别说明" isn't, and a pen can say "不能写在玻璃上". */
const REMARK =
  /(?:(?<![特分区级性识类个辨告差派鉴])别|勿|不要|不能|不用|先不)再?(?:写(?![在字])|说(?!明)|提[到这它])/;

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
  /价(?![值比])|(?<![免电])费(?!电)|(?<![载装])货(?![架箱斗车柜])|(?<!原)厂|(?<!酒)店|卖(?![点相])|批发|零售|档口|^[拿进]$|上[架新]|同行|退[货换款回]|返[点利现修]|评(?!级)|客[户服]|供应|公司|商家|成本|利润|佣金|库存|^(?:商品|产品|货品)?来源$|链接|网址|联系|快递(?!柜)|物流|(?:电话|微信|旺旺)(?:号码?|群)?$|地址|^(?:活动|运营|推广)$|(?:老[王李张刘陈杨黄赵周吴徐孙马朱胡郭何林高罗郑梁谢宋唐]|[总姐哥叔姨]|经理|老板)(?:那边)?$/;
/**
 * A fact holds next year as well. It points at nothing, and knows nobody. An opinion is none. But "最薄处0.8毫米", "老板椅",
 * "西藏那曲" and "送客户" are for buyers.
 */
const DOUBTFUL =
  /(?<!自)我|咱|[那这](?![么款种样曲])|客服|老客户|客[户人]都?[说问要嫌催反投退拍]|(?<!当)老板(?![椅桌台键])|同行|隔壁(?!.{0,3}[听吵])|有人说|(?<!人)群里|[去今明]年|(?<![以日])[上下本]个?[月周]|(?<![\d一二三四五六七八九十])月[底初]|现在|没定|最近(?!可)|目前|最(?:划算|合算|实惠|火|喜欢|受欢迎|好[卖看吃用])/;

export function hasPrivateName({ field }: { field: string }): boolean {
  return PRIVATE_NAME.test(field);
}

/** Whether a fact that the seller has named freely is a note of their own. When in doubt it is: that costs less than telling it. */
export function isNote(fact: { field: string; value?: unknown }): boolean {
  const text = factText(fact.value);
  return hasPrivateName(fact) || DOUBTFUL.test(text) || !isForBuyers(text);
}

/** Under these names, sellers praise the product. */
export const FEATURE_NAME = /特[点色性]|卖点|功[能效]|优[点势]|好[处在用]|亮点/;
