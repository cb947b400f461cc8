/** What a text says about the shipping fee. Undefined when it says nothing, or when only some orders are free. */
export default function shippingIn(figures: string): { fee: string; isLeast: boolean } | undefined {
  /** Of a range, such as “¥4-12”, the first one is the least. */
  const FEE = /运费\s*[:：]?\s*[¥￥]\s*(\d+(?:\.\d{1,6})?)\s*(起|[-－~～—至]\s*[¥￥]?\s*\d)?/;
  /** Not “不包邮”, “江浙沪包邮”, “满99元包邮” or “2件包邮”. */
  const FREE =
    /(?<![不非沪皖省内区]|满\s*\d\S{0,8}|(?:\d\d|[2-9两二三四五六七八九十])\s*[\u4e00-\u9fff]\S{0,3})(?:包邮|免邮|免运费|(?:卖家|商家)承担运费)/;

  const [, fee, from] = FEE.exec(figures) ?? [];
  if (fee !== undefined) return { fee, isLeast: Boolean(from) };
  return FREE.test(figures) ? { fee: '0', isLeast: false } : undefined;
}
