/*
 * Stores marketing plans and answers the commands that list, read, create and save them. A plan is
 * a form with a revision that starts at 1 and rises by one with each save that changes something.
 * A save has to name the current revision, which keeps an older copy from replacing newer work.
 * Tasks and templates reach plans through findPlan and newPlan.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  type ListedMarketingPlan,
  MARKETING_KINDS,
  type MarketingPlan,
  type MarketingPlanForm,
} from '../../contract/marketing.ts';
import { isRecord, PayloadError, requiredText } from '../../contract/payload.ts';
import type { Kind, Records } from '../database.ts';
import { notFound, revisionConflict } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';

export const plansCommands = {
  'marketing.list': (_, { records }) => records.readAll(PLANS).toReversed(),
  'marketing.get': (request, { records }) => findPlan(records, requiredText(request, 'id')),
  'marketing.create': (_, { records }) => newPlan(records, EMPTY_FORM),
  'marketing.save': savePlan,
} satisfies Answers;

const PLANS: Kind<MarketingPlan, ListedMarketingPlan> = {
  name: 'marketing_plans',
  // readAll gives just these fields. Whoever needs the form or the revision has to read the plan
  // by its id.
  listed: ({ id, form: { kind, name } }) => ({ id, kind, name }),
};

const EMPTY_FORM: MarketingPlanForm = {
  kind: 'full',
  name: '',
  promotion_type: 'time',
  customer_type: 'all',
  note: '',
  tiers: 1,
  daily: false,
  daily_start: '',
  daily_end: '',
  times: ['', ''],
  renew: false,
  per_person: 1,
  extra_full: false,
  extra_full_amount: null,
  extra_surprise: false,
  extra_surprise_amount: null,
  template_id: '',
  template_discount: null,
  items: [],
};

export function findPlan(records: Records, id: string): MarketingPlan {
  const plan = records.read(PLANS, id);
  if (!plan) throw notFound();
  return plan;
}

/** One that nobody has changed yet is given again, so a lost answer leaves no second one behind. */
export function newPlan(records: Records, form: MarketingPlanForm): MarketingPlan {
  const alike = records.readAll(PLANS).filter(({ kind, name }) => kind === form.kind && name === form.name);
  // An equal form isn't enough. A plan that was changed and then changed back has a higher
  // revision and belongs to somebody's work, so it isn't given out as new.
  const unused = alike
    .map(({ id }) => findPlan(records, id))
    .find(plan => plan.revision === 1 && isDeepStrictEqual(plan.form, form));
  if (unused) return unused;
  const plan = { id: records.nextId('mp'), revision: 1, form };
  records.write(PLANS, plan.id, plan);
  return plan;
}

function savePlan(
  { id, revision, form }: { id: string; revision: number; form: MarketingPlanForm },
  { records }: Sidecar,
): MarketingPlan {
  const plan = findPlan(records, id);
  // This looks at the shape only, so a form that is half filled in can be saved. What it still
  // lacks is told by marketing.check.
  if (!isForm(form)) throw new PayloadError('这个方案没有保存，请重新打开方案，再试一次');
  if (revision !== plan.revision) throw revisionConflict();
  // Keeping the revision here means that saving without a change doesn't make a waiting task
  // outdated.
  if (isDeepStrictEqual(form, plan.form)) return plan;
  const saved = { id, revision: revision + 1, form };
  records.write(PLANS, id, saved);
  return saved;
}

function isForm(form: unknown): boolean {
  return (
    isRecord(form) &&
    MARKETING_KINDS.some(kind => kind === form.kind) &&
    typeof form.name === 'string' &&
    Array.isArray(form.times) &&
    Array.isArray(form.items) &&
    form.items.every(item => hasValues(item) && Array.isArray(item.stocks) && areSkus(item.skus))
  );
}

function areSkus(skus: unknown): boolean {
  return Array.isArray(skus) && skus.every(hasValues);
}

function hasValues(target: unknown): target is Record<string, unknown> {
  return isRecord(target) && Array.isArray(target.values);
}
