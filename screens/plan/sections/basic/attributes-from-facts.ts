import type { AttributeDefinition } from '../../../../contract/listings/category-rules.ts';
import { categoryNames, type DraftAttribute } from '../../../../contract/listings/drafts.ts';
import {
  answersFromFacts,
  answerTo,
  knownProperties,
} from '../../../../contract/products/attributes-from-facts.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import { same } from '../../../kit/merge-changes.ts';
import { readCategoryRules } from '../../category-rules.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';

/** The products whose attributes are being filled in. */
const filling = new WeakMap<OpenProduct, Promise<void>>();
/** What is still to be done, because the marketplace's questions could not be read. */
const unread = new WeakMap<OpenProduct, Change[]>();

/** Whether the value is that of a confirmed fact. `field` is what the marketplace asks, if it does. */
export function isFromFact(
  job: PlannedJob,
  { name, value }: DraftAttribute,
  field: AttributeDefinition | undefined,
): boolean {
  const fact = knownProperties(job).find(fact => fact.name === name);
  return fact !== undefined && value === (field ? answerTo(field, fact) : fact).value;
}

/** The attributes as they should be, with what the marketplace asks in the product's category. */
type Change = (rows: DraftAttribute[], fields: AttributeDefinition[], job: PlannedJob) => DraftAttribute[];

/**
 * Answers what the marketplace asks in the product's category with the facts of the same name. It follows the choice of a
 * category. What the seller has entered stays, and what they remove later doesn't come back.
 */
export function fillFromFacts(product: OpenProduct): Promise<void> {
  return begin(product, (rows, fields, job) => {
    // Only another category has asked for the others.
    const kept = rows.filter(row => fieldOf(fields, row) || !isFromFact(job, row, undefined));
    return [...kept, ...answersFromFacts(fields, kept, knownProperties(job))];
  });
}

/** Changes the facts, and lets the attributes follow them. */
export function changeFacts(
  product: OpenProduct,
  job: PlannedJob,
  edit: (facts: ProductFact[]) => ProductFact[],
): void {
  product.editData(({ facts = [] }) => ({ facts: edit(facts) }));
  void followFacts(product, job);
}

/** Lets the attributes follow the facts that the seller has added, corrected or removed. `before` is the product before that. */
export function followFacts(product: OpenProduct, before: PlannedJob): Promise<void> {
  return begin(product, (rows, fields, job) => {
    const [facts, earlier] = [knownProperties(job), knownProperties(before)];
    const isUnchanged = (fact: DraftAttribute) => earlier.some(other => same(other, fact));
    const changed = facts.filter(fact => !isUnchanged(fact));
    const kept = rows.filter(row => {
      const field = fieldOf(fields, row);
      return !isFromFact(before, row, field) || isFromFact(job, row, field);
    });
    // The seller has removed the attribute of a fact that was there already.
    const isRemoved = ({ name }: DraftAttribute) =>
      earlier.some(fact => fact.name === name) && !rows.some(row => row.name === name);
    const wanted = changed.filter(fact => !isRemoved(fact));
    return [...kept, ...answersFromFacts(fields, kept, wanted)];
  });
}

/** Settles when no attribute is being filled in any more. What has failed is tried again. */
export async function factsFilled(product: OpenProduct): Promise<void> {
  await filling.get(product);
  if (unread.has(product)) await begin(product);
}

/** Without the marketplace's questions, the seller enters the values. */
function begin(product: OpenProduct, ...wanted: Change[]): Promise<void> {
  const changes = [...(unread.get(product) ?? []), ...wanted];
  unread.delete(product);
  const fail = () => void unread.set(product, [...changes, ...(unread.get(product) ?? [])]);
  const changed = Promise.all([filling.get(product), changeAttributes(product, changes).catch(fail)]);
  const filled = changed.then(() => {});
  filling.set(product, filled);
  return filled;
}

async function changeAttributes(product: OpenProduct, changes: Change[]): Promise<void> {
  const categories = chosenCategory(product);
  if (!categories.every(Boolean)) return;
  const { fields } = await readCategoryRules(product.id, categories);
  const { job, unsaved } = product.state();
  // The seller may have chosen another category meanwhile.
  if (!job || !same(chosenCategory(product), categories)) return;
  const change = (rows: DraftAttribute[]) =>
    changes.reduce((changed, change) => change(changed, fields, job), rows);
  const { attributes: typed } = unsaved;
  if (typed) product.keepInput({ attributes: { ...typed, edited: change(typed.edited) } });
  else product.editForm(({ attributes = [] }) => ({ attributes: change(attributes) }));
}

function chosenCategory(product: OpenProduct): string[] {
  return categoryNames(product.state().job?.form ?? {});
}

function fieldOf(fields: AttributeDefinition[], { name }: DraftAttribute): AttributeDefinition | undefined {
  return fields.find(field => field.name === name);
}
