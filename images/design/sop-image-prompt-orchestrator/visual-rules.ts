/*
 * Turns the evidence mode, role and texts of a design into two instructions for an image model:
 * how the picture proves its claims, and what makes it worth looking at. Both methods treat a
 * notice apart from the step sequence rules, and both add wording for adhesive products. They only
 * choose and join fixed sentences, apart from the step texts, which are quoted in the evidence.
 */
import type { EvidenceMode, ImageDesign } from '../../../contract/images/designs.ts';
import type { ImageRole } from '../../../contract/images/planned-image.ts';
import { done } from '../sop-image-director/claims.ts';
import type { PromptProduct } from './product.ts';

/** How the product touches what it is used on. */
export const CONTACT_RULE =
  '出现使用对象时，商品按真实用法与它接触：接触面贴合，大小比例真实，不悬空、不穿插。';

/**
 * A step sequence has no fixed sentence here because its text is built from the steps themselves.
 */
const EVIDENCE: Record<Exclude<EvidenceMode, 'step_sequence'>, string> = {
  product_detail: '文字说到商品的哪里，哪里就看得清；看不见的不用图标和测试来演',
  material_macro: '展示同一真实商品的材质、边缘或纹理近景并保留主体定位',
  use_relationship: '展示真实商品、作用对象和实际接触关系，接触位置清晰可观察',
  'dimension/spec': '仅展示合同绑定的规格或尺寸，数值和单位必须逐字来自事实',
  'package/content': '仅展示已确认的包装或内容物，禁止新增配件',
  'comparison/state': '只表现事实写明的状态；画面分两边时，机位、光线和比例一致',
  performance_demonstration: '展示事实所述性能在日常使用中的样子，不画测试仪器、数据和夸张效果',
};

const CUTTING = done('裁切|裁剪|剪切|\\b[Cc]ut\\b');
const SHOW_CUTTING = '；必须看见裁切动作与裁切片结果，并保留商品边缘身份';
const SHOW_ADHESIVE =
  '；当前确认商品为柔性胶带时，必须保留柔性胶层、裁切片或清晰边缘身份，并展示其与两表面接触；禁止刚性L形支架、亚克力件、硬塑料件、螺丝或未确认五金配件';

const SHOW_OBJECTS = '；文字写到的使用对象要画出来，不算配件';

/** How an image proves what its texts claim. Empty when it claims nothing, or only warns. */
export function evidenceExecution(design: ImageDesign, { is_adhesive }: PromptProduct): string {
  const { role, evidence_contract_version, evidence_mode: mode, allowed_text_exact } = design;
  if (!evidence_contract_version || !mode || role === 'notice') return '';
  // This has to come before the general lookup, which would return the bare sentence without the
  // additions for adhesives and for the objects named in the texts.
  if (mode === 'use_relationship') return EVIDENCE[mode] + (is_adhesive ? SHOW_ADHESIVE : '') + SHOW_OBJECTS;
  if (mode !== 'step_sequence') return EVIDENCE[mode];
  const actions = allowed_text_exact.join('、');
  // With no texts, a general phrase stands in for the steps, so the sentence stays complete.
  return `展示真实操作步骤：${actions || '合同绑定的动作关系'}，每步只做一个动作${CUTTING.test(actions) ? SHOW_CUTTING : ''}`;
}

const VISUAL: Partial<Record<ImageRole, string>> = {
  marketing_hero: '缩得很小，也一眼看得出卖的是什么。',
  benefit: '像买家平时看到的样子，不拍成目录照。',
  material: '颜色和质感照商品实拍还原，不美化。',
  sku: '颜色和实拍一样准，不被光线和背景染色。',
};
const SHOW_ACTION = '按该动作证据重新构图，不得退化为普通商品照加标题。';
const SHOW_OWN = '按本图framework、镜头和可见证据完成独立购买任务，不重复邻图结构。';
const FASTENING = done('粘贴|固定|安装');

/** What makes the whole picture worth looking at. */
export function visualExecution(design: ImageDesign, { is_adhesive }: PromptProduct): string {
  const { role, evidence_mode, allowed_text_exact } = design;
  // Checked before the role, so a usage image that shows steps gets the step rule and not the
  // contact scene below.
  if (evidence_mode === 'step_sequence' && role !== 'notice') return SHOW_ACTION;
  if (role !== 'usage') return VISUAL[role] ?? SHOW_OWN;
  // Clothes and food have no joint that a close-up could explain.
  const joint = is_adhesive || FASTENING.test(allowed_text_exact.join()) ? '；局部证据窗解释连接位置' : '';
  return `画面主体是已确认用途对象与商品发生实际接触的场景，接触部位清晰可见${joint}。仅把商品主体摆在场景里不算用途证据；不能把商品放大成不合比例的装饰。`;
}
