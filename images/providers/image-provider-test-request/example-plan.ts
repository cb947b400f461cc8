/** What is known of a product, as far as the plan for its images needs it. */
export interface PlannedProduct {
  facts: { id: string; field: string; value: unknown }[];
  form: { skus: { id: string }[] };
}

interface PlannedImage {
  title: string;
  subtitle: string;
  /** What the image shows. */
  view: string;
  labels?: { text: string; action: string; action_verb: string }[];
  /** The image shows only the product, from this side. */
  angle?: string;
  /** How many SKUs it compares. */
  skus?: number;
}

/** They fit every product and promise nothing. No two titles begin alike. */
const IMAGES: PlannedImage[] = [
  { title: '日常随手用', subtitle: '每天都用得上', view: '明亮房间里的近景' },
  { title: '放在手边', subtitle: '要用就拿得到', view: '伸手拿取的一刻' },
  { title: '细节看得清', subtitle: '近看每处做工', view: '表面和边缘的特写', angle: '斜上方45度' },
  { title: '规格任你选', subtitle: '按自己需要挑', view: '各规格并排摆放', angle: '正面平视', skus: 3 },
  { title: '多种场合用', subtitle: '换个地方也行', view: '另一个房间里的中景' },
  { title: '用着更顺手', subtitle: '拿起来就会用', view: '双手操作的近景' },
  { title: '忙时也从容', subtitle: '省下一点时间', view: '带有生活物品的全景' },
  {
    title: '几步就学会',
    subtitle: '照着做就可以',
    view: '从左到右的操作步骤',
    labels: [
      { text: '取出商品', action: '一只手取出商品', action_verb: '取出' },
      { text: '放到位置', action: '双手把商品放到位置上', action_verb: '放到' },
    ],
  },
  { title: '大小看明白', subtitle: '看好了再下单', view: '放在桌面上的商品', angle: '俯视' },
  { title: '收好下次用', subtitle: '放回原来位置', view: '整齐的收纳空间' },
];

/** No two images that stand beside each other look alike. */
const LAYOUTS = ['标题在上，画面居中', '标题在左上，商品在右'];
const LONGEST_USE = 12;

const USAGE_FIELD = /用途|场景|使用|适用|操作/;
/** They name no use. */
const GENERIC = /^(?:固定|使用|收纳|贴合|安装|场景|家居|操作|通用)$/;
/** What stands between the uses that a fact names. A product can't be shown in a use that hasn't begun. */
const BETWEEN_USES =
  /\\.|(?:尚未|未|没有|不曾|待)被?(?:固定|贴合|安装|使用|盛入|装入|承装|收纳)|[\p{P}\p{S}\s]+/u;

/** A plan for the ten images of any product. It keeps all rules for such plans. */
export function planImages({ facts, form }: PlannedProduct, roles: string[]): object {
  const { use, fact } = firstUse(facts);
  const skus = form.skus.map(({ id }) => id);
  const slots = IMAGES.map(({ angle, view, skus: most = 1, labels = [], ...texts }, index) => {
    const shown = skus.slice(0, most);
    const common = {
      id: `s${String(index + 1).padStart(2, '0')}`,
      role: roles[index],
      layout: LAYOUTS[index % LAYOUTS.length],
      ...texts,
      labels,
      fact_ids: [fact],
      sku_ids: shown,
      // What a SKU is called tells its size.
      size_evidence_ids: shown.length > 1 ? shown : [],
      relations: [],
    };
    if (angle) {
      const alone = { usage_scene: false, usage_object: '', usage_status: '', usage_fact_ids: [] };
      return { ...common, ...alone, angle, background: '浅色背景', quantity: shown.length || 1, scene: view };
    }
    return {
      ...common,
      usage_scene: true,
      usage_object: use,
      usage_status: `正在用于${use}`,
      usage_fact_ids: [fact],
      angle: '',
      background: '',
      quantity: 1,
      scene: `商品正在用于${use}，${view}`,
    };
  });
  return { rules: ['identity_lock'], rule_reasons: { identity_lock: '所有商品都适用' }, slots };
}

/** A use in the words of the first fact that names one. */
function firstUse(facts: PlannedProduct['facts']): { use: string; fact: string | undefined } {
  for (const { id, field, value } of facts) {
    if (!USAGE_FIELD.test(field)) continue;
    const text = JSON.stringify(value ?? '').slice(1, -1);
    const use = [...text.split(BETWEEN_USES), text].find(words => words.length > 1 && !GENERIC.test(words));
    if (use) return { use: Array.from(use).slice(0, LONGEST_USE).join(''), fact: id };
  }
  return { use: '', fact: facts[0]?.id };
}
