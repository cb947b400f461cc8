import type { SourceImage } from '../../contract/images/source-images.ts';
import type { DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { CopySkill } from '../../contract/products/listing-texts.ts';
import type { IntakeCandidate } from '../../contract/products/photo-recognition.ts';
import type { PreparationRecord, ProductFact } from '../../contract/products/preparation.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { fail } from './failure.ts';
import { pathBelow } from './path-below-root.ts';
import { hasUsableUsageFact } from './usage-facts.ts';

/** What a set of main images is made from. Nothing else about a product matters to it. */
export interface OneclickInput {
  name: string;
  /** Only those that the seller has confirmed. */
  facts: Pick<ProductFact, 'id' | 'field' | 'value' | 'source' | 'sku_ids'>[];
  /** The texts that the seller has adopted. Null where there are none. */
  copy_info: Record<'title' | 'selling_points' | 'audiences', unknown>;
  /** The words that the marketplace forbids. */
  rule_words: object;
  category: (string | undefined)[];
  form: { skus: InputSku[] };
  image_intake: {
    appearance: { value?: unknown; confirmed?: boolean };
    relations: { value?: unknown; confirmed?: boolean };
    purposes_confirmed: boolean;
    metadata_confirmed: boolean;
    sku_candidates: Partial<IntakeCandidate>[];
  };
  /** Their paths are below the project root. */
  source_images: InputPhoto[];
}

export type InputSku = Pick<
  DraftSku,
  'id' | 'source_specification' | 'source_quantity' | 'source_unit' | 'value1' | 'value2'
>;

export type InputPhoto = Pick<
  SourceImage,
  'asset_id' | 'path' | 'sha256' | 'role' | 'sku_ids' | 'depicted_quantity' | 'depicted_unit'
>;

export interface InputProduct {
  preparation: PreparationRecord;
  form: DraftForm;
  source_images: SourceImage[];
}

const ROLES = ['product_primary', 'product_front', 'product_back', 'product_side', 'product_detail'];

export function inputOf(root: string, { preparation, form, source_images }: InputProduct): OneclickInput {
  const { name = '', facts = [], operation_plan, options } = preparation;
  const intake = options?.image_intake;
  const { category1, category2, category3, skus = [] } = form;
  return {
    name,
    facts: facts
      .filter(({ status }) => status === 'confirmed')
      .map(({ id, field, value, source, sku_ids }) => ({ id, field, value, source, sku_ids })),
    copy_info: {
      title: adopted(preparation, 'title'),
      selling_points: adopted(preparation, 'selling_points'),
      audiences: adopted(preparation, 'audiences'),
    },
    rule_words: isRecord(operation_plan?.rule_words) ? operation_plan.rule_words : {},
    category: [category1, category2, category3],
    form: {
      skus: skus.map(({ id, source_specification, source_quantity, source_unit, value1, value2 }) => {
        return { id, source_specification, source_quantity, source_unit, value1, value2 };
      }),
    },
    image_intake: {
      appearance: intake?.appearance ?? {},
      relations: intake?.relations ?? {},
      purposes_confirmed: intake?.purposes_confirmed === true,
      metadata_confirmed: intake?.metadata_confirmed === true,
      sku_candidates: (intake?.sku_candidates ?? []).map(pickCandidate),
    },
    source_images: source_images
      .filter(({ role }) => ROLES.includes(role))
      .map(photo => pickPhoto(root, photo)),
  };
}

/**
 * Tells whether a set still fits its product. Category and title only help to plan the images: sellers often settle them
 * later, and must not lose those that they have paid for.
 */
export function inputDigest({ category, copy_info, ...shown }: OneclickInput): string {
  const { title, ...texts } = copy_info;
  return canonicalDigest({ ...shown, texts });
}

/** The text that the seller has adopted. Where a selling point comes from changes nothing in an image. */
function adopted({ copy_info, copy_skills }: PreparationRecord, skill: CopySkill): unknown {
  const found = [copy_info?.skills[skill]?.adopted, copy_skills?.[skill]?.adopted].map(text =>
    isRecord(text) ? text.value : undefined,
  );
  const value = found.find(text => text !== undefined && text !== null) ?? null;
  return Array.isArray(value) ? value.map(withoutBinding) : value;
}

function withoutBinding(row: unknown): unknown {
  if (!isRecord(row)) return row;
  const { binding_id, ...others } = row;
  return others;
}

function pickCandidate({
  id,
  ref_key,
  confirmed,
  source_specification,
  source_quantity,
  source_unit,
  depicted_quantity,
  depicted_unit,
}: IntakeCandidate): Partial<IntakeCandidate> {
  const source = { source_specification, source_quantity, source_unit };
  return { id, ref_key, confirmed, ...source, depicted_quantity, depicted_unit };
}

function pickPhoto(root: string, photo: SourceImage): InputPhoto {
  const { asset_id, path, sha256, role, sku_ids, depicted_quantity, depicted_unit } = photo;
  const place = { path: pathBelow(root, path) };
  return { asset_id, ...place, sha256, role, sku_ids, depicted_quantity, depicted_unit };
}

/** What a model is told about the product. The places of its photos on this computer aren't for others. */
export function toldInput({ source_images, ...input }: OneclickInput): object {
  return { ...input, source_images: source_images.map(({ path, ...photo }) => photo) };
}

export function requireComplete({ name, facts, source_images, form }: OneclickInput): void {
  if (!name || [facts, source_images, form.skus].some(({ length }) => length === 0))
    throw fail('商品名称、事实、照片和SKU齐了才能制作');
  if (!hasUsableUsageFact(facts)) throw fail('商品事实里还没有用途，请补一条，例如“适用场景：浴室”');
}
