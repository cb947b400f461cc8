import type { PromptReference } from '../../../contract/images/model-prompts.ts';
import type {
  Audience,
  ImageFact,
  SellingPoint,
  StyleReferences,
} from '../../../contract/images/planned-image.ts';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
import { confirmedFacts, factText, holdsFor, skuValues } from '../../../contract/products/confirmed-facts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';

/** A product as its images are planned, or as they were ordered. */
export interface PromptInput {
  name?: string;
  form?: Pick<DraftForm, 'title' | 'skus'>;
  facts?: ImageFact[];
  style_references?: Partial<StyleReferences>;
  image_system_version?: unknown;
  selling_points?: SellingPoint[];
  audiences?: Audience[];
  description?: string;
  /** What the seller wants to sell, in their own words. */
  direction?: string;
  /** The texts that the seller has adopted. They count where the fields above are missing. */
  copy_content_pool?: unknown;
}

/** What the prompts of all images of a product share. It is made once and never changed. */
export interface PromptProduct {
  name: string;
  image_system_version: unknown;
  style_references: Partial<StyleReferences>;
  facts: PromptFact[];
  skus: Map<string, PromptSku>;
  copy: CopyText[];
  is_adhesive: boolean;
}

export interface PromptFact {
  id: string;
  /** The SKUs that it holds for. */
  sku_ids: ReadonlySet<string>;
  field: string;
  text: string;
  record: { id: string; field: string; value: unknown; structured: unknown };
  reference: PromptReference;
}

export interface PromptSku {
  id: string;
  name: string;
  specification: string;
  quantity: unknown;
  unit: string;
}

/** A text about the product that an image may follow. */
export interface CopyText {
  id: string;
  kind: (typeof COPY_KINDS)[number];
  text: string;
}

const COPY_KINDS = ['selling_points', 'direction', 'description', 'audiences'] as const;
const UNNAMED = '商品';
/** But not what cuts, holds or stores tape. */
const ADHESIVE = /胶带(?![切座机架盒收])|胶贴|纳米胶|adhesive tape/i;

export function promptProduct(input: PromptInput): PromptProduct {
  const { form, facts = [] } = input;
  const skus = form?.skus ?? [];
  const name = factText(input.name) || factText(form?.title) || UNNAMED;
  return {
    name,
    image_system_version: input.image_system_version,
    style_references: input.style_references ?? {},
    facts: confirmedFacts(facts).map(fact => promptFact(fact, skus)),
    skus: new Map(skus.map(sku => [sku.id, promptSku(sku)])),
    copy: COPY_KINDS.flatMap(kind => copyTexts(kind, input)),
    // Facts may speak of tape, too: a carton is closed with it.
    is_adhesive: ADHESIVE.test(name),
  };
}

function promptFact(fact: ImageFact, skus: DraftSku[]): PromptFact {
  const { id, field, value, structured } = fact;
  const record = { id, field: factText(field), value, structured: structured ?? null };
  return {
    id,
    sku_ids: new Set(skus.filter(sku => holdsFor(fact, [sku])).map(sku => sku.id)),
    field: record.field,
    text: factText(value),
    record,
    reference: { kind: 'fact', id, digest: canonicalDigest(record) },
  };
}

function promptSku(sku: DraftSku): PromptSku {
  return {
    id: sku.id,
    name: skuValues(sku),
    specification: factText(sku.source_specification),
    quantity: sku.source_quantity ?? null,
    unit: factText(sku.source_unit),
  };
}

function copyTexts(kind: CopyText['kind'], input: PromptInput): CopyText[] {
  const pool = input.copy_content_pool as { skills?: Record<string, { value?: unknown } | null> } | undefined;
  const content = input[kind] ?? pool?.skills?.[kind]?.value;
  return [content].flat().flatMap((entry, index) => {
    const { text, description, binding_id, id }: Partial<Audience & SellingPoint> = isRecord(entry)
      ? entry
      : { text: entry };
    const said = factText(text ?? description);
    return said ? [{ id: factText(binding_id ?? id) || `${kind}-${index}`, kind, text: said }] : [];
  });
}
