/** The marketplace lists materials by their kind, and sellers write which one exactly: "椴木板", "ABS". */
const MATERIALS: [kind: string, words: RegExp][] = [
  ['硅胶', /硅胶/],
  ['玻璃', /玻璃(?!纤维|钢)/],
  // Enamel is iron with a coat of glass, and dishes that look like china can be plastic.
  ['陶瓷', /陶|紫砂|(?<![搪仿])瓷/],
  ['金属', /搪瓷|珐琅|(?<!玻璃)钢(?!化)|[铁铝铜锌钛](?!.?布)|(?<!纤维)合金|S925/],
  ['木质', /[木竹藤]/],
  ['布艺', /(?<!珍珠|记忆|泡)棉|[麻布绒纶绸缎纺纱]|蕾丝|牛仔|尼龙|冰丝|真丝|羊毛|面料|氨纶|(?<!玻璃|碳)纤维/],
  ['塑料', /塑料|塑胶|玻璃钢|仿瓷|密胺|树脂|亚克力|PVC|ABS|PET|TP[EUR](?!硅胶)|EVA|P[PEC](?!棉)/i],
  ['纸质', /纸/],
];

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
  const option = kinds[0]?.kind ?? options.find(option => main.includes(option));
  return option ?? options.find(option => option === NONE_OF_THEM);
}
