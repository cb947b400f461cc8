import { categoryNames, type DraftAttribute, type DraftForm } from '../../contract/listings/drafts.ts';
import { answersFromFacts, knownProperties } from '../../contract/products/attributes-from-facts.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { PlanSurroundings } from './surroundings.ts';

export const MATERIAL = '材质';

/** Suppliers of clothes and the like write it under these names. */
const ALSO_MATERIAL = /^(?:主要?材质|材料|成分|主?面料(?:材质|成分)?)$/;

/** What the offer tells of what the marketplace asks in the product's category. The seller enters the rest. */
export async function attributesOf(
  { invoke }: PlanSurroundings,
  product: ProductView,
  form: DraftForm,
): Promise<DraftAttribute[]> {
  const { attributes = [] } = form;
  if (attributes.length > 0) return attributes;
  const request = { categories: categoryNames(form), product_plan: true, read_platform: false };
  const { fields } = await invoke('builder.category_attributes', request).catch(() => ({ fields: [] }));
  const known = knownProperties(product);
  const material = known.find(({ name }) => ALSO_MATERIAL.test(name));
  return answersFromFacts(fields, [], material ? [...known, { ...material, name: MATERIAL }] : known);
}
