import { randomUUID } from 'node:crypto';
import type { SkuDisplay, SkuDisplayRow, SourceBinding } from '../../../contract/images/plan-draft.ts';
import type {
  Audience,
  ContentReference,
  DetailRow,
  ImageSlot,
  ReferenceKind,
  SellingPoint,
} from '../../../contract/images/planned-image.ts';
import { skuImageText, sourceText } from '../../../contract/images/sku-image-wording.ts';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { confirmedFacts, factText, skuValues } from '../../../contract/products/confirmed-facts.ts';
import type { PreparationRecord, ProductFact } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { adoptedAudiences, type PlannedProduct, skusOf } from '../planned-product.ts';

/** In characters. */
export const LONGEST_EXCERPT = 280;

/** What references of each kind point to. */
interface Contents {
  /** The digest of the photo's file. */
  asset: string;
  fact: Pick<ProductFact, 'field' | 'value'> & { structured: ProductFact['structured'] };
  /** With a text for its image that is the same in images that were planned earlier. */
  sku: SkuDisplayRow & { own_text: string };
  selling_point: Pick<SellingPoint, 'text' | 'fact_ids'>;
  audience: Pick<Audience, 'description' | 'status' | 'fact_ids'>;
  description: string;
}

type Finder<Content> = (id: string, preparation: PreparationRecord, form: DraftForm) => Content | undefined;

const FINDERS: { [Kind in ReferenceKind]: Finder<Contents[Kind]> } = {
  asset: (id, { attachments = [] }) => attachments.find(file => (file.asset_id || file.id) === id)?.sha256,
  fact(id, { facts = [] }) {
    const fact = confirmedFacts(facts).find(({ id: own }) => own === id);
    return fact && { field: fact.field, value: fact.value, structured: fact.structured ?? null };
  },
  sku(id, _, { skus = [] }) {
    const sku = skus.find(({ id: own }) => own === id);
    return sku && { ...displayRow(sku), own_text: sourceText(sku) || skuValues(sku) };
  },
  selling_point(id, { copy_skills }) {
    const point = copy_skills?.selling_points?.adopted?.value.find(entry => bindingOf(entry) === id);
    return point && { text: point.text, fact_ids: point.fact_ids };
  },
  audience(id, { copy_skills }) {
    const audience = copy_skills?.audiences?.adopted?.value.find(entry => bindingOf(entry) === id);
    if (!audience) return undefined;
    const { description, status, fact_ids } = audience;
    return { description, status, fact_ids };
  },
  description(id, { copy_skills }) {
    const adopted = copy_skills?.description?.adopted;
    return adopted?.id === id ? adopted.value : undefined;
  },
};

/** What a reference says to people, and why an image has it. */
type Said = Required<Pick<ContentReference, 'excerpt' | 'reason'>> &
  Pick<ContentReference, 'field' | 'fact_ids'>;

const DESCRIPTIONS: {
  [Kind in Exclude<ReferenceKind, 'asset'>]: (content: Contents[Kind]) => Said;
} = {
  fact: ({ field, value }): Said => ({ field, excerpt: factText(value), reason: 'confirmed_fact' }),
  sku: (row): Said => ({ excerpt: skuImageText(row), reason: 'current_display' }),
  selling_point: ({ text, fact_ids }): Said => ({
    fact_ids,
    excerpt: text,
    reason: 'explicit_adopted_binding',
  }),
  audience: ({ description }): Said => ({
    excerpt: `${description}（推断）`,
    reason: 'explicit_audience_binding',
  }),
  description: (text): Said => ({
    excerpt: text.slice(0, LONGEST_EXCERPT),
    reason: 'adopted_description_planning_context',
  }),
};

/**
 * Tells the digest that a reference must have to be current. Undefined when what it points to is gone. Images share most
 * of what they refer to, so each value is looked up only once for a check.
 */
export function currentValues(
  preparation: PreparationRecord,
  form: DraftForm,
): (reference: Pick<ContentReference, 'kind' | 'id'>) => string | undefined {
  return remembered(({ kind, id }) => {
    const value = FINDERS[kind](id, preparation, form);
    // Of a photo it is the digest already.
    if (value === undefined || kind === 'asset') return value as string | undefined;
    return canonicalDigest(value);
  });
}

/** Tells what an image is planned from. Images share the references that they have in common. */
export function contentReferences(
  product: PlannedProduct,
  sources: readonly SourceBinding[],
): (slot: ImageSlot) => ContentReference[] {
  const { preparation, form } = product;
  const revision = preparation.revision ?? 0;
  const audiences = new Set(adoptedAudiences(product).map(bindingOf));
  const description = preparation.copy_skills?.description?.adopted?.id;

  const photo = remembered(({ id }) => {
    const source = sources.find(({ asset_id }) => asset_id === id);
    return source && photoReference(source);
  });
  const refer = remembered((reference: { kind: keyof typeof DESCRIPTIONS; id: string }) =>
    contentReference(reference.kind, reference.id),
  );

  function contentReference<Kind extends keyof typeof DESCRIPTIONS>(
    kind: Kind,
    id: string,
  ): ContentReference | undefined {
    const content = FINDERS[kind](id, preparation, form);
    if (content === undefined) return undefined;
    return { kind, id, revision, digest: canonicalDigest(content), ...DESCRIPTIONS[kind](content) };
  }

  return slot => {
    const { recipe = {}, reference_ids, fact_ids, audience_ids = [] } = slot;
    const point = slot.selling_point_binding_id ?? recipe.selling_point_binding_id;
    const isDescribed = slot.description_ref || recipe.description_ref;
    const wanted: Record<ReferenceKind, (string | undefined)[]> = {
      asset: reference_ids,
      fact: fact_ids,
      sku: [...slot.sku_ids, ...comparedSkus(slot)],
      selling_point: [point],
      audience: audience_ids.filter(id => audiences.has(id)),
      description: [isDescribed ? description : undefined],
    };
    return (Object.keys(wanted) as ReferenceKind[]).flatMap(kind =>
      [...new Set(wanted[kind])].flatMap(id => {
        if (!id) return [];
        return (kind === 'asset' ? photo({ kind, id }) : refer({ kind, id })) ?? [];
      }),
    );
  };
}

/** The SKUs' texts as buyers see them, with what their source says about them. */
export function skuDisplay(product: PlannedProduct): SkuDisplay {
  const rows = skusOf(product).map(displayRow);
  return { digest: canonicalDigest(rows), rows };
}

/** Gives each adopted selling point and audience an id, so that images can refer to it. Changes the record. */
export function bindContent({ copy_skills }: PreparationRecord): void {
  const { selling_points, audiences } = copy_skills ?? {};
  for (const entry of [...(selling_points?.adopted?.value ?? []), ...(audiences?.adopted?.value ?? [])])
    if (!bindingOf(entry)) entry.binding_id = randomUUID();
}

function bindingOf({ binding_id, id }: Pick<SellingPoint, 'binding_id' | 'id'>): string | undefined {
  return binding_id || id;
}

function displayRow(sku: DraftSku): SkuDisplayRow {
  const row: SkuDisplayRow = { id: sku.id, value1: sku.value1 ?? '', value2: sku.value2 ?? '' };
  for (const field of ['source_quantity', 'source_unit', 'source_specification'] as const)
    if (sku[field] !== undefined) row[field] = sku[field];
  return row;
}

/** The SKUs that an image compares with each other. */
function comparedSkus({ recipe }: ImageSlot): string[] {
  const { rows = [] } = (recipe?.structured ?? {}) as { rows?: DetailRow[] };
  return recipe?.detail_type === 'D5' ? rows.map(({ sku_id }) => sku_id) : [];
}

function photoReference(source: SourceBinding): Required<Omit<ContentReference, 'field' | 'fact_ids'>> {
  const { asset_id, source_revision, sha256, binding_id, role, name } = source;
  return {
    kind: 'asset',
    id: asset_id,
    revision: source_revision,
    digest: sha256,
    binding_id,
    role,
    reason: 'slot_reference',
    excerpt: name,
  };
}

/** Looks for the same content only once. */
function remembered<Kind extends ReferenceKind, Answer>(
  find: (reference: { kind: Kind; id: string }) => Answer,
): (reference: { kind: Kind; id: string }) => Answer {
  const answers = new Map<string, Answer>();
  return ({ kind, id }) => {
    const key = `${kind}:${id}`;
    if (!answers.has(key)) answers.set(key, find({ kind, id }));
    return answers.get(key) as Answer;
  };
}
