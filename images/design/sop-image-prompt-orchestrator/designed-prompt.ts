import type { ImageDesign } from '../../../contract/images/designs.ts';
import type { PromptBundle } from '../../../contract/images/model-prompts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { factsFor, type PromptContext, photoReferences, skuReferences, slotReferences } from './context.ts';
import { correctionFor, repairFor } from './corrections.ts';
import { checkDesign } from './design-check.ts';
import { chars, promptDigest } from './prompt-digest.ts';
import { designText, textRule } from './prompt-wording.ts';
import { VERSION } from './version.ts';
import { CONTACT_RULE, evidenceExecution, visualExecution } from './visual-rules.ts';

/** What is in the package isn't part of the product's look. */
const IDENTITY = /品牌|型号|材质|颜色|结构|包装(?!清单)|配件|认证|性能/;
/** What a second attempt must not change. */
const PRESERVED = ['product_identity', 'allowed_text_exact', 'visual_dna', 'quantity', 'confirmed_facts'];

/** The prompt of an image that was designed. It has the whole design, so one that is too long is refused. */
export function designedPrompt(context: PromptContext, base?: PromptBundle): PromptBundle {
  const { input, slot, strategy, bindings, sku, capability } = context;
  const planned = base?.planned ?? slot.recipe?.design;
  checkPlanned(planned);
  checkPhotos(context);
  const isCounted = planned.version === 3;

  const facts = factsFor(context, IDENTITY, slot.fact_ids);
  const execution = isCounted ? evidenceExecution(planned, input) : '';
  const proof = execution && `证据执行要求：${execution}。`;
  const base_prompt = base?.base_prompt ?? designText(context, { planned, facts, proof });

  const correction = correctionFor(slot);
  const repair = isCounted ? repairFor(slot) : undefined;
  const goal = planned.evidence_mode === 'step_sequence' && execution ? execution : planned.visual_goal;
  const target = repair ? `${goal}。${visualExecution(planned, input)}` : '';
  const parts = [base_prompt];
  if (proof && !base_prompt.includes(proof)) parts.push(proof);
  if (correction) parts.push(correction + textRule(planned));
  if (repair) parts.push(repairText(repair.required_design_changes, target));
  const prompt = parts.join('\n');
  const final_chars = chars(prompt);
  if (final_chars > (capability.prompt_budget?.hard_max_chars ?? Number.POSITIVE_INFINITY))
    throw refuse('V2完整事实与设计超过渠道Prompt预算，不能截断后生产。请换一个图片渠道');

  const made = {
    dependency_refs: [
      ...slotReferences(context),
      ...photoReferences(context),
      ...facts.map(({ reference }) => reference),
      ...skuReferences(context),
      {
        kind: 'image_design',
        id: slot.id,
        digest: (base ? undefined : slot.recipe?.design_digest) ?? canonicalDigest(planned),
      },
    ],
    reference_bindings: bindings,
  };
  const prompt_digest = promptDigest(prompt, made);
  return {
    prompt,
    prompt_digest,
    base_prompt,
    base_prompt_digest: prompt === base_prompt ? prompt_digest : promptDigest(base_prompt, made),
    orchestrator_version: VERSION,
    strategy,
    ...made,
    hard_constraints: {
      identity: facts.map(({ record }) => record),
      sku,
      subject_reference_ids: bindings.anchor_asset_ids,
      no_new: ['品牌', '认证', '赠品', '未确认硬事实'],
    },
    visible_text: planned.allowed_text_exact,
    retry_correction: correction,
    provider_budget: { final_chars },
    planned,
    ...(repair &&
      ({
        repair_contract: { version: 1, ...repair, design_target: target, preserve: PRESERVED },
      } satisfies Partial<PromptBundle>)),
  };
}

function checkPlanned(planned: ImageDesign | undefined): asserts planned {
  if (!planned?.framework || !planned.visual_dna || !Array.isArray(planned.allowed_text_exact))
    throw refuse('图片的设计不完整，请重新规划图片');
  if (planned.version === 3) checkDesign(planned);
}

function checkPhotos({ slot, bindings }: PromptContext): void {
  const anchors = bindings.anchor_asset_ids;
  if (anchors.length === 0) throw refuse('V2图片缺少真实商品锚点，请先为本图选一张商品照片');
  const primary = slot.recipe?.planning_primary_asset_id;
  if (primary && !anchors.includes(primary)) throw refuse('这张图没有照着主照片，请重新规划图片');
}

function repairText(changes: string[], target: string): string {
  return [
    `本次返工修复合同（只修观察到的设计失败，保留冻结事实、文案、DNA和数量）：${JSON.stringify(changes)}。按当前planned设计目标重建布局、镜头、PTE和可见证据；禁止改动冻结硬事实、原图身份、allowed_text_exact、数量和Suite Visual DNA。`,
    `本次构图必须执行：${target}`,
    `本次用途接触规则以此为准：${CONTACT_RULE}`,
  ].join('\n');
}
