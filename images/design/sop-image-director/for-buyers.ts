/** Prices change, and buyers have no use for the terms of a wholesale offer. */
const TERMS =
  /[¥￥]|\d\s*(?:元(?![素硬纸])|块钱)|涨\d|(?:代发|批发|拿货|出厂|成本|活动|[特进底原涨降])价|价格(?![标牌签贴夹枪])|拿货|代发|起[批订]|混批|库存|外箱|便宜|优惠|打[\d.]+折/;

export function isForBuyers(line: string): boolean {
  return !TERMS.test(line);
}
