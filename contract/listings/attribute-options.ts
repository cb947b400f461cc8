/**
 * The marketplace lists materials by their kind, and sellers write which one exactly: "椴木板", "ABS". Cloth and paper come
 * first: they can be called after what they are made of, such as "竹纤维" and "铝箔纸".
 */
const MATERIALS: [kind: string, words: RegExp][] = [
  [
    '布艺',
    /[铁铝铜锌钛].?布|[木竹](?:棉|.?纤维(?!板))|(?<!珍珠|记忆|泡)棉|[麻布绒纶绸缎纺纱]|[天蚕真冰]丝|蕾丝|牛仔|尼龙|莫代尔|羊毛|面料|氨纶|(?<!玻璃|碳)纤维(?!板)/,
  ],
  ['纸质', /(?:铜版|铝箔|锡)?纸|[木竹]浆/],
  ['硅胶', /硅胶/],
  ['玻璃', /(?<!有机)玻璃(?!纤维|钢)/],
  // Enamel is iron with a coat of glass, and dishes that look like china can be plastic.
  ['陶瓷', /陶|紫砂|(?<![搪仿])瓷/],
  ['金属', /金属|搪瓷|珐琅|(?<!玻璃)钢(?!化)|[铁铝铜锌钛]|(?<!纤维)合金|925|纯银/],
  ['木质', /[木竹藤]|(?:密度|纤维|胶合|刨花|颗粒)板/],
  [
    '塑料',
    /塑料|塑胶|塑钢|玻璃钢|有机玻璃|仿瓷|密胺|树脂|亚克力|聚(?!酯|.{0,4}纤维)|Tritan|PVC|ABS|PET|TP[EUR](?!硅胶)|EVA|P[PEC](?!棉)/i,
  ],
];
const KINDS = new Set(MATERIALS.map(([kind]) => kind));

const NONE_OF_THEM = '其他';

/**
 * The option that a seller means where the marketplace takes only its own ones. The material that stands first counts:
 * "不锈钢杆、PP拖板" is "金属".
 */
export function listedOption(text: string, options: readonly string[]): string | undefined {
  if (options.includes(text)) return text;
  const [main = ''] = text.split(/[、，,；;]/);
  const named = MATERIALS.map(([kind, words]) => ({ kind, place: main.search(words) }));
  const kinds = named
    .filter(({ kind, place }) => place >= 0 && options.includes(kind))
    .toSorted((one, other) => one.place - other.place);
  const option = kinds[0]?.kind ?? options.find(option => !KINDS.has(option) && main.includes(option));
  return option ?? options.find(option => option === NONE_OF_THEM);
}
