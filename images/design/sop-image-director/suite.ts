/*
 * Runs the design of a product's whole image suite and wraps the result with summaries for the
 * shopper's questions, the detail plan and what is still missing. `build` picks the anchor photo,
 * derives the shared style and identity, and turns facts and selling points into messages. The
 * functions that add images then fill one mutable suite in turn: main and detail images first, SKU
 * images last. The bundle is put together only after that, from the images and decisions gathered
 * there.
 */
import type { VisualDna } from '../../../contract/images/designs.ts';
import type {
  CountContract,
  DirectorBundle,
  ImageFact,
  ImageSlot,
  MissingReason,
  PlanningSource,
  SellingPoint,
  StyleReferences,
} from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { confirmedFacts, factText, generalFacts } from '../../../contract/products/confirmed-facts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { styleReferences } from '../sop-image-content-v2/index.ts';
import { addDetailImages } from './detail-images.ts';
import { NAME_FIELD } from './fact-topics.ts';
import { validateCounts } from './how-many-images.ts';
import { addMainImages } from './main-images.ts';
import { messagesOf } from './messages.ts';
import type { Suite } from './one-image.ts';
import { ROLE_LABELS } from './roles.ts';
import { visualDNA } from './shared-style.ts';
import { addSkuImages } from './sku-images.ts';
import { addUncountedImages } from './uncounted-images.ts';

/** A product whose images are to be designed. */
export interface DirectorInput {
  /** Of the listing. */
  title?: string;
  /**
   * Only the confirmed ones are used for the style, the identity and the listed evidence.
   */
  facts?: ImageFact[];
  skus?: DraftSku[];
  sources?: PlanningSource[];
  selling_points?: SellingPoint[];
  style_references?: StyleReferences | null;
  description?: string;
  /**
   * Overrides the default style part by part.
   */
  store_style?: Record<string, unknown>;
  platform?: string;
  /** Without it, there are as many images as the product has something to say for. */
  count_contract?: CountContract | null;
}

/**
 * Designs all images of a product together. What its facts say becomes messages; the main, the detail and the SKU images
 * each take their own of them, and `addSlot` designs an image for what was taken. With a count contract, there are exactly
 * as many images as it promises.
 */
export function build(input: DirectorInput): DirectorBundle {
  const { skus = [], sources = [], selling_points = [], store_style = {}, count_contract } = input;
  const facts = confirmedFacts(input.facts);
  // Comes early because the style needs its asset id; without a single anchor the whole build is
  // refused.
  const anchor = planningAnchor(sources);
  const styles = styleReferences(input.style_references, sources);
  const dna = visualDNA(facts, store_style, anchor.asset_id);
  // The functions below add to `images` and `decisions` in place, so both start empty for each
  // build.
  const suite: Suite = {
    counted: Boolean(count_contract),
    sources: new Map(sources.map(source => [source.asset_id, source])),
    anchor,
    styles,
    dna,
    identity: identityOf(dna, facts),
    frameworks: new Map(),
    images: [],
    decisions: [],
  };
  const messages = messagesOf(generalFacts(input), selling_points, sources);
  if (count_contract) {
    addMainImages(suite, messages, count_contract.final_delivery.main);
    addDetailImages(suite, messages, count_contract.final_delivery.detail);
  } else addUncountedImages(suite, messages);
  addSkuImages(suite, skus);
  // Runs after the SKU images are added, so that it is given the complete list.
  if (count_contract) validateCounts(count_contract, suite.images, '图片设计');

  // `||` also passes over empty texts: the name fact, then the listing's title, then a general
  // word.
  const name =
    factText(facts.find(({ field }) => field === NAME_FIELD)?.value) || factText(input.title) || '商品';
  const { images, decisions } = suite;
  return {
    image_system_version: 2,
    image_content_version: 3,
    ...(count_contract && ({ design_qa_version: 2, count_contract } satisfies Partial<DirectorBundle>)),
    visual_dna: dna,
    style_references: styles,
    images,
    director: {
      version: 2,
      shopper_job: `了解${name}是不是自己要的`,
      purchase_questions: ['商品真实外观与规格是什么', '已确认用途能否满足需求', '包装和适配有哪些限制'],
      return_risks: ['收到的颜色、大小和图上不一样', '误认赠品和包装内容', '买回去才发现不适用'],
      available_evidence: facts.map(({ id }) => id),
      decision_sequence: images.map(({ id, role = 'detail' }) => ({
        slot_id: id,
        role,
        job: ROLE_LABELS[role],
      })),
      description_context: factText(input.description),
      platform: factText(input.platform),
      decisions,
    },
    detail_plan: {
      version: 2,
      image_system_version: 2,
      items: images.filter(({ kind }) => kind === 'detail'),
      decisions,
    },
    image_support: supportOf(images, skus.length),
  };
}

/** The one photo that every image of the product follows. */
function planningAnchor(sources: PlanningSource[]): PlanningSource {
  const chosen = sources.filter(({ planning_primary }) => planning_primary === true);
  const general = sources.filter(
    ({ role, sku_ids = [] }) => role === 'product_primary' && sku_ids.length === 0,
  );
  // A single chosen photo wins. With none or several chosen, the only primary photo that isn't
  // tied to a SKU is taken: two chosen and one such photo give that photo. If that isn't unique
  // either, there is no anchor.
  const [anchor] = chosen.length === 1 ? chosen : general.length === 1 ? general : [];
  if (!anchor) throw refuse('请在图片素材中选择唯一的全商品规划主锚点');
  return anchor;
}

/** What makes the product this one and no other. */
export function identityOf({ identity_refs }: VisualDna, facts: ImageFact[]): string {
  const values = new Map(facts.map(({ id, value }) => [id, value]));
  // The order of the refs counts. A fact that is gone leaves null in its place, so losing it
  // changes the digest too.
  return canonicalDigest(identity_refs.map(id => values.get(id) ?? null));
}

function supportOf(images: ImageSlot[], skus: number): DirectorBundle['image_support'] {
  const count = (fits: (slot: ImageSlot) => boolean) => images.filter(fits).length;
  // Target and count are equal by construction for these kinds; only the SKU entry compares the
  // images with a number from outside.
  const both = (number: number) => ({ target: number, supported_count: number });
  // Waiting images count as supported as well; `missing_reasons` is what tells them apart.
  return {
    standard: both(count(({ image_type }) => image_type === 'standard_hero')),
    marketing: both(count(({ kind, image_type }) => kind === 'main' && image_type !== 'standard_hero')),
    detail: both(count(({ kind }) => kind === 'detail')),
    sku: { target: skus, supported_count: count(({ kind }) => kind === 'sku') },
    missing_reasons: images
      .filter(({ needs_input }) => needs_input)
      .map(
        ({ id, kind, needs_processing }): MissingReason => ({ slot_id: id, kind, reason: needs_processing }),
      ),
  };
}
