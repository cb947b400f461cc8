import { EXTREME } from '../../contract/products/forbidden-words.ts';

/** Words that the marketplace forbids in titles. */
export const BANNED = /全网最低价?/g;

/** What sellers like to write into the name of a product, and no text of ours says. */
export const PRAISE = /热[卖销]款?|爆款/g;

/** What no title may promise. */
export const CLAIMS = new RegExp(
  `${EXTREME.source}|全网|国家级|[最极]|第一|唯一|首选|热[卖销]|爆款|销量|冠军|绝对|永[久不]|万能|治疗|疗效|祛[斑痘湿]|美白|减肥|瘦身`,
);

/** What sellers write about the sale, to each other, or to whoever writes their texts. It says nothing about the product. */
export const FOR_NO_BUYER =
  /代发|批发|拿货|起订|微信|QQ|电话|联系|客服|标题|图片|突出|[领优]券|优惠|运费|[发收验退换]货|退款|包[赔邮退]/i;
