import type { ImageDesign } from '../../../contract/images/designs.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { compositionLabel, directionOf } from '../sop-image-director/compositions.ts';
import { type PromptContext, skuLine } from './context.ts';
import { photoLines } from './photo-instructions.ts';
import type { PromptFact } from './product.ts';
import { CONTACT_RULE, visualExecution } from './visual-rules.ts';

interface DesignParts {
  planned: ImageDesign;
  facts: PromptFact[];
  /** How it proves what it says. */
  proof: string;
}

/**
 * A design in words. Each thing is said once. Ids and digests are left out: an image model has no use for them and might
 * draw them.
 */
export function designText(context: PromptContext, { planned, facts, proof }: DesignParts): string {
  const { input, slot, sku } = context;
  const known = facts.map(({ field, text }) => ({ field, value: text }));
  const hasText = planned.allowed_text_exact.length > 0;
  const wish = factText(slot.manual_theme);
  return [
    `为「${input.name}」制作一张可以直接上架的商品图片。直接画出成品，不画草图、色板和占位框。`,
    `商品参考绑定：${photoLines(context)}`,
    known.length > 0 && `严格已确认事实：${JSON.stringify(known)}。`,
    textRule(planned),
    sku &&
      `本图规格：${skuLine(sku)}。销售数量不等于源图中展示数量；本图未明确要求数量变换时保持参考主体，不根据销售数量推算源图件数。`,
    planned.version === 3 && `本图任务：${JSON.stringify(taskOf(planned))}。`,
    `全套图片共用的风格（与本图任务不一致时，以本图任务为准）：${JSON.stringify(styleOf(planned, hasText))}。`,
    proof,
    planned.version === 3 && `画面要求：${visualExecution(planned, input)}`,
    `完整成图计划：${JSON.stringify(compositionOf(planned, hasText))}。`,
    wish &&
      `卖家希望的主题和构图：${JSON.stringify(wish)}。场景、构图和氛围以此为准；其中提到的文字和商品信息不增加到画面。`,
    '只允许出现allowed_text_exact中的文字，逐字准确；不得追加营销词、英文字母、数字、品牌、认证、赠品或水印。真实商品本身的既有印字必须保留，不得新造。',
    `所有尺寸值、单位和尺寸线端点必须与dimensions明确绑定；没有该绑定就不画尺寸线。${CONTACT_RULE}`,
    '画面铺满aspect_ratio规定的画幅，重要内容不贴边；不出现negative_style和negative_constraints所列的情况。',
  ]
    .filter(line => line)
    .join('\n');
}

export function textRule({ allowed_text_exact: texts }: ImageDesign): string {
  return texts.length > 0
    ? `本图允许展示的完整文案只有：${JSON.stringify(texts)}。每条仅展示一次；不要另做重复标签或补充说明。`
    : '本图必须是无新增文字的纯商品图。不得出现材质名称、字母、数字、说明、标题或标签；商品原有实物印字除外。事实资料只用于识别商品，绝不是待展示文案。';
}

// Only what can be drawn. What speaks of texts is left out of an image without any: it would ask for some.

function taskOf({ pte, visual_goal, adjacent_difference }: ImageDesign) {
  return {
    visual_goal,
    pte: { ...pte, text: undefined },
    // The other changes compare the image with its neighbour, which the model doesn't see.
    composition: adjacent_difference?.required_changes.at(-1),
  };
}

function styleOf({ role, visual_dna: dna }: ImageDesign, hasText: boolean) {
  const { typography_dna, visual_signatures, graphic_language } = dna;
  return {
    suite_visual_direction: dna.suite_visual_direction,
    color_dna: dna.color_dna,
    lighting_dna: dna.lighting_dna,
    camera_dna: dna.camera_dna,
    product_rendering_dna: dna.product_rendering_dna,
    // These have nothing around the product.
    ...(role !== 'hero' &&
      role !== 'sku' && {
        background_art_direction: dna.background_art_direction,
        scene_language: dna.scene_language,
      }),
    negative_style: dna.negative_style,
    ...(hasText && { typography_dna, visual_signatures, graphic_language }),
  };
}

function compositionOf(design: ImageDesign, hasText: boolean) {
  const { framework, camera, alignment_axis, text_region, font_hierarchy } = design;
  return {
    framework: directionOf(framework),
    // The task says the same in words.
    ...(!design.adjacent_difference && { camera: compositionLabel({ camera, axis: alignment_axis }) }),
    ...(hasText && { text_region: text_region.position }),
    ...(design.allowed_text_exact.length > 1 && { font_hierarchy }),
    negative_constraints: design.negative_constraints,
    dimensions: design.dimensions,
    function_tuple: design.function_tuple ?? undefined,
    aspect_ratio: design.aspect_ratio,
    allowed_text_exact: design.allowed_text_exact,
  };
}
