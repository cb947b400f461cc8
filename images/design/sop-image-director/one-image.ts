import type { ImageDesign, VisualDna } from '../../../contract/images/designs.ts';
import type {
  DesignMarks,
  DirectorRecord,
  DomainReferences,
  ImageKind,
  ImageSlot,
  PlanningSource,
  StyleReferences,
  SuiteMarks,
} from '../../../contract/images/planned-image.ts';
import { usualSize } from '../../../contract/images/sizes.ts';
import { designedCopy } from '../../../contract/images/texts.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { skuIdentity } from '../../../contract/products/confirmed-facts.ts';
import { EXTREME } from '../../../contract/products/forbidden-words.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { anchorRoles } from '../photos/sop-source-images.ts';
import type { Usage } from './compositions.ts';
import { type Content, contentDesign } from './design-from-texts.ts';
import { designFor } from './image-design.ts';
import { photoOf } from './messages.ts';

/** What the images of one suite share, and those that it has so far. */
export interface Suite {
  /** The product is promised a number of images. Then each one is designed in full. */
  counted: boolean;
  sources: ReadonlyMap<string, PlanningSource>;
  anchor: PlanningSource;
  styles: StyleReferences;
  dna: VisualDna;
  /** The digest of what makes the product this one. */
  identity: string;
  frameworks: Usage;
  images: ImageSlot[];
  decisions: DirectorRecord['decisions'];
}

/** An image before its composition is chosen. */
export interface Brief extends Pick<Content, 'role' | 'message' | 'task' | 'text_goal'> {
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

/** Designs an image and adds it to the suite. */
export function addSlot(suite: Suite, brief: Brief): void {
  const { kind, role, message, waits, source } = brief;
  // A promised image waits for another text. Nobody misses one that wasn't promised.
  if (!suite.counted && message?.lines.some(line => EXTREME.test(line))) {
    suite.decisions.push({ role, reason: '已确认文案含绝对化营销词，未纳入自动生产' });
    return;
  }

  const order = 1 + suite.images.filter(image => image.kind === kind).length;
  const size = usualSize(kind);
  const photos = (message?.facts ?? [])
    .map(fact => suite.sources.get(photoOf(fact) ?? ''))
    .filter(photo => photo && anchorRoles.has(photo.role));
  const content = contentDesign({ ...brief, order, counted: suite.counted, hasPhotos: photos.length > 0 });
  const { design, decision } = designFor(suite, kind, size, content, brief.change);

  const domain: DomainReferences = suite.styles[kind === 'main' ? 'hero' : kind];
  const primary = source === undefined ? suite.anchor : source;
  const references = [primary, suite.anchor, ...photos].map(photo => photo?.asset_id ?? '');
  const slot: ImageSlot & SuiteMarks = {
    id: brief.id,
    kind,
    image_system_version: 2,
    image_type: design.image_type,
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
  suite.images.push(withDesign(slot, design, { message, identity: suite.identity, waits, sku: brief.sku }));
}

/** The slot with its design and everything that follows from it. Nobody changes a design after this. */
export function withDesign(
  slot: ImageSlot,
  { topology_fingerprint: _, fingerprint: __, ...composition }: ImageDesign,
  { message, identity, waits, sku }: Pick<Brief, 'message' | 'waits' | 'sku'> & Pick<Suite, 'identity'>,
): ImageSlot {
  const { role, role_label, allowed_text_exact: allowed } = composition;
  const facts = message?.facts ?? [];
  const topology_fingerprint = canonicalDigest({
    framework: composition.framework.id,
    axis: composition.alignment_axis,
    camera: composition.camera,
    components: composition.components.map(({ type }) => type),
    ...composition.aspect_ratio,
  });
  const evidence = facts.map(({ field, value }) => ({ field, value }));
  const fingerprint = canonicalDigest({ role, topology: topology_fingerprint, evidence, identity });
  const design: ImageDesign = { ...composition, topology_fingerprint, fingerprint };

  const binding = message?.point && (message.point.binding_id || message.point.id);
  const {
    needs_input: _input,
    needs_processing: _processing,
    selling_point_binding_id: _binding,
    ...rest
  } = slot;
  const designed: ImageSlot & DesignMarks = {
    ...rest,
    role,
    role_label,
    label: role_label,
    ...(design.version &&
      ({
        main_decision_task: design.main_decision_task,
        persuasion_stage: design.persuasion_stage,
      } satisfies Partial<ImageSlot>)),
    copy: designedCopy(allowed),
    fact_ids: facts.map(({ id }) => id),
    ...(binding && ({ selling_point_binding_id: binding } satisfies Partial<ImageSlot>)),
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
        ({ structured }) => structured?.requires_depicted_quantity === true,
      ),
    },
  };
  return waits === undefined ? designed : { ...designed, needs_input: true, needs_processing: waits };
}
