/*
 * Saves the settings of a plan as a template and makes plans from it. Saving empties products and
 * times but keeps a discount that all products share. Both steps can be repeated without leaving
 * duplicates, as an equal template or an untouched plan is found again.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  type Discount,
  discountTargets,
  type MarketingPlan,
  type MarketingPlanForm,
  type MarketingTemplate,
  timeCount,
} from '../../contract/marketing.ts';
import type { Kind, Records } from '../database.ts';
import { notFound } from '../refusal.ts';
import { findPlan, newPlan } from './plans.ts';

interface StoredTemplate extends MarketingTemplate {
  form: MarketingPlanForm;
}

export const TEMPLATES: Kind<StoredTemplate, MarketingTemplate> = {
  name: 'marketing_templates',
  listed: ({ id, name }) => ({ id, name }),
};

export function readTemplates(records: Records): readonly MarketingTemplate[] {
  return records.readAll(TEMPLATES).toReversed();
}

/** Keeps what holds for other products and other days, too. */
export function saveTemplate(planId: string, records: Records): null {
  const { form } = findPlan(records, planId);
  const name = form.name || '未命名模板';
  // A plan made from a template may have no products yet. It then passes on the discount it got
  // from there instead of losing it.
  const template_discount = form.items.length > 0 ? sharedDiscount(form) : form.template_discount;
  const kept = { ...form, template_discount, times: Array<string>(timeCount(form)).fill(''), items: [] };
  // This compares the name in the form, which never gets the number, so a third different template
  // called 复购 is listed as 复购（3）.
  const namesakes = records
    .readAll(TEMPLATES)
    .flatMap(({ id }) => records.read(TEMPLATES, id) ?? [])
    .filter(template => template.form.name === form.name);
  // Each stored form holds the id of its own template, so the new one borrows that id for the
  // comparison. Without it no two forms would be equal.
  if (namesakes.some(known => isDeepStrictEqual(known.form, { ...kept, template_id: known.id }))) return null;
  const id = records.nextId('mt');
  // In the list, only their names tell them apart.
  const number = namesakes.length > 0 ? `（${namesakes.length + 1}）` : '';
  records.write(TEMPLATES, id, { id, name: name + number, form: { ...kept, template_id: id } });
  return null;
}

export function planFromTemplate(id: string, records: Records): MarketingPlan {
  const template = records.read(TEMPLATES, id);
  if (!template) throw notFound();
  return newPlan(records, template.form);
}

/** Null when the products have different ones, or when one isn't filled in. */
function sharedDiscount(form: MarketingPlanForm): Discount | null {
  const discounts = form.items
    .flatMap(item => discountTargets(form, item))
    .map(({ mode, values }): Discount => ({ mode, values }));
  const [first] = discounts;
  // Without any discount every gives true and first is undefined, which is why the next line asks
  // for first as well.
  const isShared = discounts.every(discount => isDeepStrictEqual(discount, first));
  return first && isShared && first.values.every(value => value !== null) ? first : null;
}
