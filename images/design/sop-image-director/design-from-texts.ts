/*
 * Turns what an image says into the part of its design that doesn't depend on composition: texts,
 * evidence, components and dimensions. The first line of the message goes through claimContract,
 * whose evidence mode then also decides on components. An image without a message passes through
 * the same steps with empty lists, so it still gets a design, only with less in it. Nothing is
 * kept between calls.
 */
import type { ImageDesign } from '../../../contract/images/designs.ts';
import type { ImageKind, ImageRole } from '../../../contract/images/planned-image.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { claimContract } from './claims.ts';
import { wordingOf } from './image-purposes.ts';
import { isName, type Message } from './messages.ts';
import { ROLE_LABELS } from './roles.ts';

/** What an image has to say. */
export interface Content {
  /**
   * When false, the design lacks the claim, the task and the wording, but still has its texts,
   * components and evidence binding.
   */
  counted: boolean;
  kind: ImageKind;
  order: number;
  role: ImageRole;
  /** Absent when it isn't known yet. */
  message?: Message;
  /** What the image helps a buyer to decide. */
  task: string;
  text_goal: string;
  /** A photo shows the part that the facts speak of. */
  hasPhotos: boolean;
}

/** What may be drawn beside the product to explain it. */
const COMPONENTS: Readonly<Record<string, string>> = {
  proof_note: '文字和依据一眼对得上',
  detail_window: '同一真实部位的放大视窗',
  photo_evidence: '有来源的实物证据区',
  specification_label: '与商品部位对应的规格标签',
  state_label: '只描述已确认状态的短标签',
  disclosure: '必要且清晰可读的限制说明',
  material_note: '指向材料表面的一行名称',
  micro_steps: '顺序明确的简短操作说明',
};

/**
 * Roles without an entry, such as benefit or usage, get proof_note.
 */
const ROLE_COMPONENTS: Partial<Record<ImageRole, string>> = {
  material: 'material_note',
  detail: 'detail_window',
  steps: 'micro_steps',
  dimensions: 'specification_label',
  specification: 'specification_label',
  sku: 'specification_label',
  comparison: 'state_label',
  notice: 'disclosure',
};

/** The part of a design that follows from what the image says. The other part is its composition. */
export function contentDesign({ counted, kind, order, role, message, task, text_goal, hasPhotos }: Content) {
  const { lines = [], facts = [], point } = message ?? {};
  const fact_ids = facts.map(({ id }) => id);
  // The binding is split off because every design carries it, while the rest of the claim is added
  // only to strict ones. Without a message the text is empty, and the role alone decides the
  // evidence mode.
  const { evidence_binding, ...claim } = claimContract(role, lines[0] ?? '', facts, point !== undefined);
  // The claim needs facts to rest on. Heroes and SKUs go without it even when they have some.
  const isStrict = counted && facts.length > 0 && role !== 'hero' && role !== 'sku';
  const isExplained = lines.length > 0 && role !== 'hero' && !isName(facts);
  // A set, because the evidence mode may ask for the same component again: a steps image would
  // otherwise get micro_steps twice.
  const components = new Set(isExplained ? [ROLE_COMPONENTS[role] ?? 'proof_note'] : []);
  if (hasPhotos) components.add('photo_evidence');
  // Depends on the text as well as the role. A benefit that says "撕下背胶" names an action, so it
  // gets micro_steps beside proof_note. This also holds for images that aren't explained: a steps
  // image without a message still gets micro_steps.
  if (claim.evidence_mode === 'step_sequence') components.add('micro_steps');
  if (claim.evidence_mode === 'comparison/state') components.add('state_label');
  // Facts without structured data become empty objects, so the lookups below skip them. Dimensions
  // are gathered from all facts, but only the first function_tuple is taken.
  const structures = facts.map(({ structured }) => structured ?? {});
  return {
    role,
    role_label: ROLE_LABELS[role],
    image_type: role === 'hero' ? 'standard_hero' : kind === 'main' ? 'marketing_hero' : kind,
    ...(isStrict && ({ evidence_contract_version: 1, ...claim } satisfies Partial<ImageDesign>)),
    ...(counted &&
      ({
        main_decision_task: task,
        text_goal,
        ...wordingOf(kind, order, role, message),
        visual_evidence:
          role === 'sku'
            ? lines.map(specification => ({ specification }))
            : facts.map(({ id, field, value }) => ({ fact_id: id, field, value })),
        hard_fact_text: role === 'sku' ? lines : facts.map(({ value }) => factText(value)),
        marketing_copy: point || role === 'marketing_hero' ? lines : [],
      } satisfies Partial<ImageDesign>)),
    evidence_binding,
    evidence_region: { position: '与对应商品部位相邻，不遮挡实物', fact_ids },
    text_roles: lines.map((text, index) => ({ role: index === 0 ? 'headline' : 'note', text })),
    allowed_text_exact: lines,
    disclosure: role === 'notice' ? lines : [],
    components: [...components].map(type => ({ type, instruction: COMPONENTS[type] ?? '', fact_ids })),
    dimensions: structures.flatMap(({ dimension_mapping: mapping }) =>
      Array.isArray(mapping) ? mapping : [],
    ),
    function_tuple: structures.find(({ function_tuple }) => function_tuple)?.function_tuple ?? null,
  } satisfies Partial<ImageDesign>;
}
