/*
 * Turns a brief into a finished slot and adds it to the suite. `addSlot` rejects extreme wording,
 * collects the photos and has `composed` choose a framework and camera that suit the text and its
 * neighbours. `frozen` then computes the fingerprints and digests and copies the design's role,
 * texts and facts into the slot. The suite is shared and changed in place: order, persuasion stage
 * and the difference from the previous image are read from the images added so far, so the order
 * of calls matters.
 */
import type { DraftSku } from '../../../contract/drafts.ts';
import type {
  DirectorRecord,
  DomainReferences,
  ImageDesign,
  ImageKind,
  ImageRole,
  ImageSlot,
  PlanningSource,
  StyleReferences,
  VisualDna,
} from '../../../contract/image-suite.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { EXTREME, factText, skuIdentity } from '../fact-texts.ts';
import { actionIn, isStateClaim } from './claims.ts';
import { chooseFramework, compositionLabel, type Usage } from './frameworks.ts';
import { type Message, photoOf } from './messages.ts';
import { NAME_FIELD } from './roles.ts';
import { type Speech, speech } from './speech.ts';

/** What the images of one suite share, and those that it has so far. */
export interface Suite {
  /** The product is promised a number of images. Then each one is designed in full. */
  counted: boolean;
  /**
   * By asset id.
   */
  sources: ReadonlyMap<string, PlanningSource>;
  /**
   * The reference for images whose brief names no source of its own.
   */
  anchor: PlanningSource;
  styles: StyleReferences;
  dna: VisualDna;
  /** The digest of what makes the product this one. */
  identity: string;
  /**
   * One object for the whole suite, handed to `chooseFramework` for each image.
   */
  frameworks: Usage;
  /**
   * In the order they were added; the last one is the neighbour of the next.
   */
  images: ImageSlot[];
  /**
   * Also records the messages that were left out, with the reason.
   */
  decisions: DirectorRecord['decisions'];
}

/** An image before its composition is chosen. */
export interface Brief extends Pick<Speech, 'role' | 'message' | 'task' | 'text_goal'> {
  id: string;
  kind: ImageKind;
  /** How the image differs from its neighbour, beside the camera. */
  change: string;
  /** What is missing, and what the seller can do about it. */
  waits?: string;
  sku?: DraftSku;
  /** The photo of the SKU. Null when there is none for this SKU alone. */
  source?: PlanningSource | null;
}

/** Between the texts of a designed image: not a real line break. */
const TEXT_BREAK = '\\n';

/** The part photos that facts name. */
const PART_ROLE = 'product_detail';

/** Designs an image and adds it to the suite. */
export function addSlot(suite: Suite, brief: Brief): void {
  const { kind, role, message, waits, source } = brief;
  const extreme = message?.lines.find(line => EXTREME.test(line));
  // A promised number of images can't be kept if one is dropped, so a counted suite is refused.
  // Otherwise the image is left out and the reason recorded.
  if (message && extreme !== undefined) {
    if (suite.counted) throw refuse(extremeMessage(extreme, message, brief.sku));
    suite.decisions.push({ role, reason: '已确认文案含绝对化营销词，未纳入自动生产' });
    return;
  }

  // Counted within the kind: after two main images and one detail image, the next detail image
  // gets 2.
  const order = 1 + suite.images.filter(image => image.kind === kind).length;
  const size = kind === 'detail' ? { width: 750, height: 1000 } : { width: 1024, height: 1024 };
  // A fact without a photo, or with one that isn't among the sources or isn't of a part, adds
  // nothing.
  const photos = (message?.facts ?? [])
    .map(fact => suite.sources.get(String(photoOf(fact))))
    .filter(photo => photo?.role === PART_ROLE);
  const said = speech({ ...brief, order, counted: suite.counted, hasPhotos: photos.length > 0 });
  const { design, decision } = composed(suite, kind, size, said, brief.change);

  const domain: DomainReferences = suite.styles[kind === 'main' ? 'hero' : kind];
  // Undefined means the anchor, but null stays null. An image of a SKU without its own photo then
  // has no primary photo, instead of passing off the anchor as one.
  const primary = source === undefined ? suite.anchor : source;
  // The primary photo leads, then the anchor, the part photos and the style references. Doubles
  // and empty ids go when the slot is made, so a primary that is the anchor is listed once.
  const references = [primary, suite.anchor, ...photos].map(photo => photo?.asset_id ?? '');
  const slot: ImageSlot = {
    id: brief.id,
    kind,
    image_system_version: 2,
    image_type: role === 'hero' ? 'standard_hero' : kind === 'main' ? 'marketing_hero' : kind,
    purpose: role === 'hero' ? 'standard' : kind === 'main' ? 'marketing' : kind,
    visual_dna_id: suite.dna.id,
    prompt_digest: null,
    order,
    ...size,
    sku_ids: brief.sku ? [brief.sku.id] : [],
    scene: design.framework.instruction,
    reference_ids: [...new Set([...references, ...domain.asset_ids])].filter(id => id !== ''),
    style_ref_ids: [...domain.asset_ids],
    recipe: {
      version: 2,
      image_system_version: 2,
      primary_asset_id: primary?.asset_id ?? null,
      planning_primary_asset_id: suite.anchor.asset_id,
      style_ref_ids: [...domain.asset_ids],
      decision,
    },
    production: { method: 'provider_full_generation' },
    // The next ones follow from the design.
    copy: '',
    fact_ids: [],
  };
  // Added only now, because `composed` takes the last image in the list as the previous one.
  suite.images.push(frozen(slot, design, { message, identity: suite.identity, waits, sku: brief.sku }));
}

/** The slot with its design and everything that follows from it. Nobody changes a design after this. */
export function frozen(
  slot: ImageSlot,
  { topology_fingerprint: _, fingerprint: __, ...composition }: ImageDesign,
  { message, identity, waits, sku }: Pick<Brief, 'message' | 'waits' | 'sku'> & Pick<Suite, 'identity'>,
): ImageSlot {
  const { role, role_label, allowed_text_exact: allowed } = composition;
  const facts = message?.facts ?? [];
  // Describes the composition without its words: components count by type and order, so images
  // with different texts can share this value.
  const topology_fingerprint = canonicalDigest({
    framework: composition.framework.id,
    axis: composition.alignment_axis,
    camera: composition.camera,
    components: composition.components.map(({ type }) => type),
    ...composition.aspect_ratio,
  });
  // Fields and values without ids: a fact that only gets a new id leaves the fingerprint
  // unchanged.
  const evidence = facts.map(({ field, value }) => ({ field, value }));
  const fingerprint = canonicalDigest({ role, topology: topology_fingerprint, evidence, identity });
  // Complete before `design_digest` is taken below, which therefore covers both fingerprints.
  const design: ImageDesign = { ...composition, topology_fingerprint, fingerprint };

  // `||` lets an empty `binding_id` fall back to the point's id.
  const binding = message?.point && (message.point.binding_id || message.point.id);
  // Dropped from the given slot and set again only if they still apply. Otherwise a slot that is
  // frozen a second time would go on waiting for something already solved.
  const {
    needs_input: _input,
    needs_processing: _processing,
    selling_point_binding_id: _binding,
    ...rest
  } = slot;
  return {
    ...rest,
    role,
    role_label,
    label: role_label,
    ...(design.version && {
      main_decision_task: design.main_decision_task,
      persuasion_stage: design.persuasion_stage,
    }),
    copy: copyOf(allowed),
    fact_ids: facts.map(({ id }) => id),
    ...(binding && { selling_point_binding_id: binding }),
    recipe: {
      ...slot.recipe,
      role,
      design,
      design_digest: canonicalDigest(design),
      instance_key: canonicalDigest({
        id: slot.id,
        allowed,
        evidence: design.evidence_binding,
        references: slot.reference_ids,
        sku: sku && skuIdentity(sku),
      }),
      requires_depicted_quantity: facts.some(
        ({ structured }) =>
          (structured as { requires_depicted_quantity?: unknown } | null)?.requires_depicted_quantity ===
          true,
      ),
    },
    ...(waits !== undefined && { needs_input: true, needs_processing: waits }),
  };
}

/** The texts of an image in the form in which a slot keeps them. */
export function copyOf(lines: string[]): string {
  return lines.join(TEXT_BREAK);
}

function composed(
  suite: Suite,
  kind: ImageKind,
  size: ImageDesign['aspect_ratio'],
  said: ReturnType<typeof speech>,
  change: string,
): { design: ImageDesign; decision: ReturnType<typeof chooseFramework>['decision'] } {
  // The first text alone decides whether the image is about an action or a state.
  const [text = ''] = said.allowed_text_exact;
  const isAction = actionIn(text) !== undefined;
  const isState = isStateClaim(text);
  const isName = said.evidence_binding[0]?.field === NAME_FIELD;
  const copy = copyOf(said.allowed_text_exact);
  // The previous image, and any earlier one with the same texts, whose cameras count as taken.
  // Images without text are excepted, or they would all count as alike.
  const alike = suite.images.filter(
    (image, index) => index === suite.images.length - 1 || (copy !== '' && image.copy === copy),
  );
  const { framework, decision } = chooseFramework(suite.frameworks, {
    role: frameworkRole(said.role, { isState, isAction, isName }),
    lines: said.allowed_text_exact.length,
    dimensions: said.dimensions.length > 0,
    action: said.function_tuple !== null || isAction,
    states: isState || said.role === 'comparison',
    taken: alike.flatMap(({ recipe }) => recipe?.design?.camera ?? []),
  });
  // Detail images, 750 by 1000, are tall and have their text on top; the square ones have it
  // beside the product.
  const isTall = size.height > size.width;
  const { dna } = suite;
  // The version, stage, neighbour and style digest are set only in a counted suite. The first
  // image has no neighbour, so its `previous_slot_id` is null.
  const design: ImageDesign = {
    ...(suite.counted && { version: 3, design_qa_version: 2 }),
    suite_copy_voice: factText(dna.copy_voice),
    framework: { id: framework.id, instruction: framework.instruction },
    ...said,
    ...(suite.counted && {
      persuasion_stage: stageOf(kind, suite.images),
      adjacent_difference: {
        previous_slot_id: suite.images.at(-1)?.id ?? null,
        required_changes: [change, compositionLabel(framework)],
      },
      visual_dna_id: dna.id,
      visual_dna_digest: dna.digest,
    }),
    product_region: { focus: '画面主体', relative_area: said.role === 'hero' ? 0.75 : 0.58 },
    text_region: {
      position: isTall ? '画面上方；几句话分别讲几处时，每句紧挨它那一处' : '主体留白侧',
      maximum_area: 0.25,
    },
    alignment_axis: framework.axis,
    reading_path: isTall ? '先读字，再看实物' : '先看商品，再读字',
    camera: framework.camera,
    exception: [],
    font_hierarchy: '几行字并列时一样大',
    color_ratio: { neutral: 0.7, product: 0.25, accent: 0.05 },
    negative_constraints: [
      '不得出现给定文字以外的字',
      '不得改变真实商品身份',
      '不添加装饰性伪标签或虚构尺寸线',
      '不得多画配件、赠品和认证标志',
    ],
    visual_dna: dna,
    aspect_ratio: size,
  };
  return { design, decision };
}

/** Some images are composed like those of another role. The one with the product's name shows all of the product. */
function frameworkRole(
  role: ImageRole,
  { isState, isAction, isName }: Record<'isState' | 'isAction' | 'isName', boolean>,
): ImageRole {
  if (role === 'detail' && isName) return 'hero';
  if (role !== 'benefit') return role;
  // State goes before action: a benefit that is both is composed as a comparison.
  return isState ? 'comparison' : isAction ? 'steps' : 'benefit';
}

function stageOf(kind: ImageKind, images: ImageSlot[]): string {
  if (kind !== 'main') return 'verify';
  // The new image isn't in the list yet, so the first main image finds none and identifies the
  // product; later ones persuade.
  return images.some(image => image.kind === 'main') ? 'persuade' : 'identify';
}

/** Says where the seller can change the text. */
function extremeMessage(line: string, { point, facts }: Message, sku?: DraftSku): string {
  const [word] = EXTREME.exec(line) ?? [];
  // The line may be worded differently from its fact; then the first fact of the message is named.
  const fact = facts.find(({ value }) => factText(value).includes(line)) ?? facts[0];
  // The SKU goes first, then the selling point, since the text is to be changed where it came
  // from.
  const source = sku ? 'SKU规格' : point ? '已采用的卖点' : `商品事实“${fact?.field}”`;
  return `“${line}”里的“${word}”是绝对化用语，不能写在图上，请先修改${source}`;
}
