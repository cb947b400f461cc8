import type { ImageDesign, PromptBundle } from '../../../contract/image-suite.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { chars } from './budgeted-prompt.ts';
import { factsFor, type PromptContext, photoReferences, skuReferences, slotReferences } from './context.ts';
import { checkDesign, evidenceContract } from './design-check.ts';
import { contractText, designText, textRule } from './design-text.ts';
import { CONTACT_RULE, evidenceExecution, visualExecution } from './execution.ts';
import { correctionFor, repairFor } from './retry.ts';
import { VERSION } from './version.ts';

/** What is in the package isn't part of the product's look. */
const IDENTITY = /品牌|型号|材质|颜色|结构|包装(?!清单)|配件|认证|性能/;
/** What a second attempt must not change. */
const PRESERVED = ['product_identity', 'allowed_text_exact', 'visual_dna', 'quantity', 'confirmed_facts'];

/** The prompt of an image that was designed. It has the whole design, so one that is too long is refused. */
export function designedPrompt(context: PromptContext, base?: PromptBundle): PromptBundle {
  const { input, slot, strategy, bindings, sku, capability } = context;
  const planned = base?.planned ?? slot.recipe?.design;
  checkPlanned(planned);
  const isCounted = planned.version === 3;
  const contract = isCounted ? evidenceContract(planned) : undefined;
  checkPhotos(context);

  const facts = factsFor(context, IDENTITY, slot.fact_ids);
  const execution = contract && evidenceExecution(contract, planned.allowed_text_exact, input);
  const visual = isCounted ? visualExecution(planned) : '';
  const proof = contract && execution && contractText(contract, execution);
  const base_prompt = base?.base_prompt ?? designText(context, { planned, facts, visual, proof });

  const correction = correctionFor(slot);
  const repair = isCounted ? repairFor(slot) : undefined;
  const target = planned.evidence_mode === 'step_sequence' ? `${execution}。${visual}` : visual;
  const repair_contract = repair
    ? { version: 1, ...repair, design_target: target, preserve: PRESERVED }
    : null;
  const parts = [base_prompt];
  if (proof && !base_prompt.includes(proof)) parts.push(proof);
  if (correction) parts.push(correction + textRule(planned));
  if (repair) parts.push(repairText(repair.required_design_changes, target));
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
    {
      kind: 'image_design',
      id: slot.id,
      digest: (base ? undefined : slot.recipe?.design_digest) ?? canonicalDigest(planned),
    },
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

function checkPlanned(planned: ImageDesign | undefined): asserts planned {
  if (!planned?.framework || !planned.visual_dna || !Array.isArray(planned.allowed_text_exact))
    throw refuse('图片缺少完整的设计，请重新规划本图');
  if (planned.version === 3) checkDesign(planned);
}

function checkPhotos({ slot, bindings }: PromptContext): void {
  const anchors = bindings.anchor_asset_ids;
  if (anchors.length === 0) throw refuse('V2图片缺少真实商品锚点');
  const primary = slot.recipe?.planning_primary_asset_id;
  if (primary && !anchors.includes(primary))
    throw refuse('本图没有使用全商品主锚点照片，请重新选择素材后再规划');
}

function repairText(changes: string[], target: string): string {
  return [
    `本次必须重做的设计：${JSON.stringify(changes)}。按当前planned设计目标重建布局、镜头、PTE和可见证据；禁止改动冻结硬事实、原图身份、allowed_text_exact、数量和Suite Visual DNA。`,
    `本次构图必须执行：${target}`,
    `本次用途接触规则以此为准：${CONTACT_RULE}`,
  ].join('\n');
}
