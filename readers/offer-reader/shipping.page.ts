/** What a text says about the shipping fee. Undefined when it says nothing, or when only some orders are free. */
export default function shippingIn(figures: string): { fee: string; isLeast: boolean } | undefined {
  /** Of a range, such as “¥4-12”, the first one is the least. */
  const FEE = /运费\s*[:：]?\s*[¥￥]\s*(\d+(?:\.\d{1,6})?)\s*(起|[-－~～—至]\s*[¥￥]?\s*\d)?/;
  /** It stands alone, or holds from the first piece on and everywhere: not “江浙沪包邮”, “满99元包邮” or “2件包邮”. */
  const FREE = /(?<![^\s\p{P}])(?:全国|[1一]件)?(?:包邮|免邮|免运费|[卖商]家承担运费)/u;

  const [, fee, from] = FEE.exec(figures) ?? [];
  if (fee !== undefined) return { fee, isLeast: Boolean(from) };
  return FREE.test(figures) ? { fee: '0', isLeast: false } : undefined;
}
