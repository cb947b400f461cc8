/** What a text says about the shipping fee. Undefined when it says nothing, or when only some orders are free. */
export default function shippingIn(figures: string): { fee: string; isLeast: boolean } | undefined {
  const FEE = /运费\s*[¥￥]\s*(\d+(?:\.\d{1,6})?)\s*(起?)/;
  /** Not “不包邮”, “满99元包邮” or “2件包邮”. */
  const FREE = /(?<![不非]|满\s*\d\S{0,8}|[02-9两二三]\s*件\S{0,2})包邮/;

  const [, fee, from] = FEE.exec(figures) ?? [];
  if (fee !== undefined) return { fee, isLeast: Boolean(from) };
  return FREE.test(figures) ? { fee: '0', isLeast: false } : undefined;
}
