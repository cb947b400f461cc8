/** The marketplace lists materials by their kind, and sellers write which one exactly: "椴木板", "ABS". */
const MATERIALS: [kind: string, words: RegExp][] = [
  ['硅胶', /硅胶/],
  ['玻璃', /玻璃(?!纤维)/],
  ['陶瓷', /[陶瓷]/],
  ['金属', /[铁钢铝铜锌钛](?!.?布)|(?<!纤维)合金|S925/],
  ['木质', /[木竹藤]/],
  ['布艺', /[棉麻布绒纶绸缎纺纱]|蕾丝|牛仔|尼龙|冰丝|真丝|羊毛|面料|氨纶|(?<!玻璃|碳)纤维/],
  ['塑料', /塑料|塑胶|树脂|亚克力|PVC|ABS|PET|TP[EUR](?!硅胶)|EVA|P[PEC](?!棉)/i],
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
