import type { ImageDesign, PromptBundle } from '../../../contract/image-suite.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { factText } from '../fact-texts.ts';
import { chars } from './budgeted-prompt.ts';
import { type PromptContext, photoReferences, skuReferences, slotReferences } from './context.ts';
import { checkDesign, type EvidenceContract, evidenceContract } from './design-check.ts';
import { CONTACT_RULE, evidenceExecution, visualExecution } from './execution.ts';
import type { PromptFact } from './product.ts';
import { correctionFor, repairFor } from './retry.ts';
import { VERSION } from './version.ts';

const IDENTITY = /品牌|型号|材质|颜色|结构|包装|配件|认证|性能/;
const CONTRACT = 'V1 claim/evidence合同';
const EXECUTION = '证据执行要求：';
/** What a second attempt must not change. */
const PRESERVED = ['product_identity', 'allowed_text_exact', 'visual_dna', 'quantity', 'confirmed_facts'];

/** The prompt of an image that was designed. It has the whole design, so one that is too long is refused. */
export function designedPrompt(context: PromptContext, base?: PromptBundle): PromptBundle {
  const { input, slot, strategy, anchors, bindings, sku, capability } = context;
  const planned = base?.planned ?? slot.recipe?.design;
  if (!planned?.framework || !planned.visual_dna || !Array.isArray(planned.allowed_text_exact))
    throw refuse('图片缺少完整的设计，请重新规划本图');
  const isCounted = planned.version === 3;
  if (isCounted) checkDesign(planned);
  const contract = isCounted ? evidenceContract(planned) : undefined;
  if (anchors.length === 0) throw refuse('V2图片缺少真实商品锚点');
  const primary = slot.recipe?.planning_primary_asset_id;
  if (primary && !bindings.anchor_asset_ids.includes(primary))
    throw refuse('本图没有使用全商品主锚点照片，请重新选择素材后再规划');

  const facts = input.facts.filter(({ id, field }) => slot.fact_ids?.includes(id) || IDENTITY.test(field));
  const visual = isCounted ? visualExecution(planned, contract, input) : '';
  const proof = contract && contractText(contract, evidenceExecution(contract, input));
  const base_prompt = base?.base_prompt ?? designText(context, planned, { facts, visual, proof });

  const correction = correctionFor(slot);
  const repair = isCounted ? repairFor(slot) : undefined;
  const repair_contract = repair
    ? { version: 1, ...repair, design_target: visual, preserve: PRESERVED }
    : null;
  const parts = [base_prompt];
  if (proof && !base_prompt.includes(proof)) parts.push(proof);
  if (correction) parts.push(`${correction}。${textRule(planned)}`);
  if (repair) parts.push(repairText(repair.required_design_changes, visual));
  const prompt = parts.join('\n');
  const hard_max_chars = capability.prompt_budget?.hard_max_chars ?? null;
  const final_chars = chars(prompt);
  if (hard_max_chars !== null && final_chars > hard_max_chars)
    throw refuse('V2完整事实与设计超过渠道Prompt预算，不能截断后生产');

  const dependencies = [
    ...slotReferences(context),
    ...photoReferences(context),
    ...facts.map(({ reference }) => reference),
    ...skuReferences(context),
    { kind: 'image_design', id: slot.id, digest: canonicalDigest(planned) },
  ];
  const digestOf = (text: string) => canonicalDigest({ prompt: text, dependencies, bindings });
  const prompt_digest = digestOf(prompt);
  const budget = {
    hard_max_chars,
    final_chars,
    base_chars: prompt === base_prompt ? final_chars : chars(base_prompt),
    simple_truncation: false,
    complete_v2_contract: true,
  };
  return {
    prompt,
    base_prompt,
    prompt_digest,
    base_prompt_digest: prompt === base_prompt ? prompt_digest : digestOf(base_prompt),
    orchestrator_version: VERSION,
    image_system_version: 2,
    strategy,
    planned,
    allowed_text_exact: planned.allowed_text_exact,
    visual_dna: planned.visual_dna,
    fingerprint: planned.fingerprint,
    visible_text: planned.allowed_text_exact,
    ...(isCounted && {
      design: planned,
      design_qa_version: planned.design_qa_version,
      role: planned.role,
      role_label: planned.role_label,
      image_type: planned.image_type,
      visual_dna_id: planned.visual_dna.id,
      hard_fact_text: planned.hard_fact_text,
      marketing_copy: planned.marketing_copy,
      suite_copy_voice: planned.suite_copy_voice,
      repair_contract,
      planned_repair: repair_contract,
      ...(contract && { evidence_contract: contract }),
    }),
    hard_constraints: {
      identity: facts.map(({ record }) => record),
      sku,
      subject_reference_ids: bindings.anchor_asset_ids,
      no_new: ['品牌', '认证', '赠品', '未确认硬事实'],
    },
    source_refs: dependencies,
    dependency_refs: dependencies,
    reference_bindings: bindings,
    selected_copy_refs: slot.source_refs ?? [],
    retry_correction: correction,
    provider_budget: budget,
    compaction_evidence: budget,
  };
}

interface DesignTexts {
  facts: PromptFact[];
  visual: string;
  proof?: string;
}

function designText(
  context: PromptContext,
  planned: ImageDesign,
  { facts, visual, proof }: DesignTexts,
): string {
  const { input, slot, bindings, sku, styles } = context;
  const wish = factText(slot.manual_theme);
  const { visual_dna, ...own } = planned;
  const { task, composition } = split(own);
  const isCounted = planned.version === 3;
  return [
    `为「${input.name}」制作一张可以直接上架的商品图片。只输出成图，不画设计标注和占位框。`,
    `anchor_asset_ids是商品实拍，外形、结构、颜色、材质和印字以实拍为准。${
      styles.length > 0 ? 'style_asset_ids只借鉴构图、光线、色调和氛围，不沿用其中的商品和文字。' : ''
    }input_index是参考图的序号。`,
    `商品参考绑定：${JSON.stringify(bindings)}。`,
    `严格已确认事实：[${facts.map(({ json }) => json).join(',')}]。`,
    textRule(planned),
    sku &&
      `本图规格：${JSON.stringify(sku)}。销售数量不等于源图中展示数量；本图未明确要求数量变换时保持参考主体，不根据销售数量推算源图件数。`,
    isCounted && `本图任务：${JSON.stringify(task)}。`,
    isCounted && `全套图片共用的视觉风格：${JSON.stringify(visual_dna)}。`,
    isCounted && `画面要求：${visual}`,
    proof,
    isCounted && '按adjacent_difference换开构图和机位，不与上一张图雷同。',
    `完整成图计划：${JSON.stringify(isCounted ? composition : planned)}。`,
    wish &&
      `卖家希望的主题和构图：${JSON.stringify(wish)}。构图、场景和氛围以此为准；其中提到的文字和商品信息不增加到画面。`,
    '只允许出现allowed_text_exact中的文字，逐字准确；不得追加营销词、英文字母、数字、品牌、认证、赠品或水印。真实商品本身的既有印字必须保留，不得新造。',
    `所有尺寸值、单位和尺寸线端点必须与dimensions明确绑定；没有该绑定就不画尺寸线。${CONTACT_RULE}`,
    '画面铺满aspect_ratio规定的画幅，商品和文字不贴边。',
    isCounted && '不得出现negative_style和negative_constraints所列的情况。',
  ]
    .filter(line => line)
    .join('\n');
}

const TASK = [
  'role',
  'role_label',
  'image_type',
  'persuasion_stage',
  'main_decision_task',
  'pte',
  'visual_goal',
  'text_goal',
  'visual_evidence',
  'evidence_binding',
  'hard_fact_text',
  'marketing_copy',
  'allowed_text_exact',
  'adjacent_difference',
  'suite_copy_voice',
];

/** What the image is for, and how it is composed. */
function split(design: Omit<ImageDesign, 'visual_dna'>) {
  const members = Object.entries(design);
  return {
    task: Object.fromEntries(members.filter(([field]) => TASK.includes(field))),
    composition: Object.fromEntries(members.filter(([field]) => !TASK.includes(field))),
  };
}

function textRule({ allowed_text_exact: texts }: ImageDesign): string {
  return texts.length > 0
    ? `本图允许展示的完整文案只有：${JSON.stringify(texts)}。每条仅展示一次；不要另做重复标签或补充说明。`
    : '本图必须是无新增文字的纯商品图。不得出现材质名称、字母、数字、说明、标题或标签；商品原有实物印字除外。事实资料只用于识别商品，绝不是待展示文案。';
}

function contractText(contract: EvidenceContract, execution: string): string {
  return `${CONTRACT}：${JSON.stringify(contract)}。\n${EXECUTION}${execution}。`;
}

function repairText(changes: string[], visual: string): string {
  return [
    `本次必须重做的设计：${JSON.stringify(changes)}。按当前planned设计目标重建布局、镜头、PTE和可见证据；禁止改动冻结硬事实、原图身份、allowed_text_exact、数量和Suite Visual DNA。`,
    `本次构图必须执行：${visual}`,
    `本次用途接触规则以此为准：${CONTACT_RULE}`,
  ].join('\n');
}
