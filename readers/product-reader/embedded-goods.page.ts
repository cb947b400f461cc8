type Embedded = Record<string, unknown>;

/** The data of the product that the page embeds as JSON. Null without such data, and a `fault` when it can't be read. */
export default function embeddedGoods(): object | null {
  const LONGEST = 5_000_000;
  const ASSIGNMENT = /window\.rawData\s*=\s*(?=\{)/;
  /** A quote or a brace, but not one behind a backslash. */
  const MARKS = /\\.|["{}]/gs;

  const list = (value: unknown): Embedded[] => (Array.isArray(value) ? value.map(item => Object(item)) : []);
  const text = (value: unknown): string => String(value ?? '');

  /** The object with which a text begins. The page's script may go on behind it. */
  function firstObject(text: string): string {
    let depth = 0;
    let isQuoted = false;
    for (const { 0: mark, index } of text.matchAll(MARKS)) {
      if (mark === '"') isQuoted = !isQuoted;
      if (isQuoted) continue;
      if (mark === '{') depth += 1;
      if (mark === '}') depth -= 1;
      if (depth === 0) return text.slice(0, index + 1);
    }
    return text;
  }

  const script = [...document.scripts].find(({ textContent }) => ASSIGNMENT.test(textContent ?? ''));
  if (!script) return null;
  const [, data = ''] = (script.textContent ?? '').split(ASSIGNMENT);
  const json = firstObject(data);
  if (json.length > LONGEST) return { fault: 'large' };
  let goods: Embedded | undefined;
  try {
    goods = JSON.parse(json)?.store?.initDataObj?.goods;
  } catch {
    return { fault: 'damaged' };
  }
  if (!goods?.goodsID || !goods.goodsName) return null;

  const { goodsName, shareDesc, catID1, catID2, catID3, catID4 } = goods;
  return {
    goodsID: text(goods.goodsID),
    goodsName,
    shareDesc,
    categoryIds: [catID1, catID2, catID3, catID4].map(text),
    topGallery: list(goods.topGallery).map(({ url }) => ({ url })),
    detailGallery: list(goods.detailGallery).map(({ url }) => ({ url })),
    skus: list(goods.skus).map(({ skuId, thumbUrl, groupPrice, isOnsale, specs }) => ({
      skuId: text(skuId),
      thumbUrl,
      groupPrice,
      isOnsale,
      specs: list(specs).map(({ spec_key, spec_value }) => ({ spec_key, spec_value })),
    })),
    goodsProperty: list(goods.goodsProperty).map(({ key, values }) => ({ key, values })),
  };
}
