import type { EvidenceMode, ImageDesign, ImageRole } from '../../../contract/image-suite.ts';
import { done } from '../sop-image-director/claims.ts';
import type { PromptProduct } from './product.ts';

/** How the product touches what it is used on. */
export const CONTACT_RULE =
  '出现使用对象时，商品按真实用法与它接触：接触面贴合，大小比例真实，不悬空、不穿插。';

const EVIDENCE: Record<Exclude<EvidenceMode, 'step_sequence'>, string> = {
  product_detail: '文字说到商品的哪里，哪里就看得清，并能看出它在商品上的位置；提醒只用文字说，不演示',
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

const VISUALS: Partial<Record<ImageRole, string>> = {
  marketing_hero: '商品是画面中最大、最清晰的主体；只用一个场景或一组光影说明它的核心价值，不堆叠多个卖点。',
  benefit: '让买家在真实商品上直接看到卖点的依据，文字不压住它；不用图标、徽章或特效代替依据。',
  material: '真实的材质、纹理和边缘清晰可辨，同时留下足以认出商品的部分；不替换材质，不磨平纹理。',
  usage:
    '画面主体是已确认用途对象与商品发生实际接触的场景，接触部位清晰可见；局部证据窗解释连接位置。仅把商品主体摆在场景里不算用途证据；不能把商品放大成不合比例的装饰。',
  sku: '只展示本规格商品，颜色、款式和件数与实拍一致，不混入其他规格。',
};
const ACTION_VISUAL = '按该动作证据重新构图，不得退化为普通商品照加标题。';
const OTHER_VISUAL = '按本图framework、镜头和可见证据完成独立购买任务，不重复邻图结构。';

/** How an image proves what its texts claim. Empty when it claims nothing. */
export function evidenceExecution(design: ImageDesign, { is_adhesive }: PromptProduct): string {
  const { evidence_contract_version, evidence_mode: mode, allowed_text_exact } = design;
  if (!evidence_contract_version || !mode) return '';
  if (mode !== 'step_sequence')
    return EVIDENCE[mode] + (mode === 'use_relationship' && is_adhesive ? SHOW_ADHESIVE : '');
  const actions = allowed_text_exact.join('、');
  return `展示真实操作步骤：${actions || '合同绑定的动作关系'}，每步只做一个动作${CUTTING.test(actions) ? SHOW_CUTTING : ''}`;
}

/** What the image has to look like. */
export function visualExecution({ role, evidence_mode }: ImageDesign): string {
  return evidence_mode === 'step_sequence' ? ACTION_VISUAL : (VISUALS[role] ?? OTHER_VISUAL);
}
