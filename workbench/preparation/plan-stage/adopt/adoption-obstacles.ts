import { asList } from '../../../../contract/payload.ts';
import type { BlockingItem, ReadinessResult } from '../../../../contract/products/plan-readiness.ts';
import type { StoreRecord } from '../../../../contract/stores.ts';
import { createRegistry, storeIds } from '../../../../images/local/sop-store-style.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { same } from '../../../../platform/digest.ts';
import { Refusal, refuse } from '../../../../platform/refusal.ts';
import { verifySkus } from '../../../plan/current-skus.ts';
import { assertCurrent } from '../../../plan/p6-product-plan-dependencies.ts';
import {
  blockingItems,
  blockingRuleHits,
  copyInfo,
  executionReadiness,
  imageReadiness,
  p2Readiness,
  productPlanCompletion,
  readExecutionReadyPlan,
  transitionExecutionReady,
  validate,
} from '../../../plan/sop-product-plan/index.ts';
import { nameWords } from '../../adopted-texts.ts';
import { listStores } from '../../listed-stores.ts';
import { judgeTitle } from '../../title-check.ts';
import { versionId } from './adopted-version.ts';
import type { Adoption } from './plan-to-adopt.ts';

/** What an adoption refuses. What the checks of a whole listing found is stored in any case. */

export function areImagesCurrent({ product, plan }: Adoption): void {
  assertCurrent(product, plan);
}

/** The images must be those that the seller has just finished in the image workbench. */
export function areImagesFinished({ record, product, plan }: Adoption): void {
  const { state, image_draft } = record;
  const isFinished =
    state === '待审核方案' &&
    image_draft?.state === 'promoted' &&
    plan.image_draft_version_id === image_draft.version_id &&
    same(plan.images?.map(({ id }) => id).sort(), image_draft.images.map(({ id }) => id).sort());
  if (!isFinished) throw refuse('图片规划刚刚有改动，请到“商品图片”看一下，再开始做图');
  validate(plan, product, { image_only: true });
}

/** The plan may have got its style for other stores. */
export function isStyleCurrent({ services: { root }, product, plan: { style_profiles } }: Adoption): void {
  if (style_profiles) createRegistry({ root }).resolve(storeIds(product.form), style_profiles);
}

/** What is paid and delivered must be what the seller has seen in the plan. */
export function areSkusCurrent({ record, product }: Adoption): void {
  verifySkus(record.proposed, product);
}

/** The names of a plan whose images were adopted can't be chosen anew, so its rules may have expired. */
export function areSpecNamesAllowed({ record, plan, product }: Adoption): void {
  verifySkus(plan, product, { requireRule: !isAdopted(record) });
}

export async function areTextsComplete({ work, services, product: { form } }: Adoption): Promise<void> {
  const { job, draft, persist } = work;
  const { preparation } = job;
  const title = preparation.copy_skills?.title?.adopted;
  if (title) title.title_rule = await judgeTitle(services, draft, title.value);
  const { completed, blocking_items } = copyInfo(preparation, form);
  if (completed) return;
  await persist();
  requireNone(blocking_items, '商品文案还没有完成：', {
    code: 'product_plan_copy_incomplete',
    // Only the reason for a forbidden word says which text it is about.
    textOf: ({ code, user_action, reason }) =>
      code === 'copy_advertising_blocker' ? reason : `${user_action}（${reason}）`,
  });
}

export function isEnoughForListing({ work: { job }, product: { form } }: Adoption): void {
  const { preparation } = job;
  const progress = productPlanCompletion({ ...preparation, copy_info: copyInfo(preparation, form) }, form);
  if (!progress.can_create_task) throw refuse(`还不能开始上架：${progress.blocking_items[0]}`);
}

/** The seller looks at each word that the law forbids. It may have another meaning in its text. */
export function areWordsConfirmed({ work: { body }, hits }: Adoption): void {
  const confirmed = asList(body.confirmed_rule_hits);
  const open = blockingRuleHits(hits).filter(({ id }) => !confirmed.includes(id));
  if (open.length > 0) throw refuse(`还有 ${open.length} 处违禁词没有确认：${nameWords(open)}`);
}

export async function isWholePlanReady(adoption: Adoption): Promise<void> {
  const { work, services, record, product, plan } = adoption;
  const { job, persist } = work;
  const stores = await listStores(services);
  const readiness = executionReadiness(plan, product, stores);
  const known = readExecutionReadyPlan(record, job.id);
  const checked =
    known.state === 'ready_checking' ? known : transitionExecutionReady(known, 'ready_checking');
  record.execution_ready_plan = { ...checked, plan_version_id: versionId(adoption), readiness };
  job.preparation.execution_readiness = rulesReadiness(adoption, stores);
  await persist();
  requireNone(readiness.blocking_items, '方案还不能采用：');
}

/** The store, the category and the attributes. */
export async function areRulesMet(adoption: Adoption): Promise<void> {
  const { work, services } = adoption;
  const { preparation } = work.job;
  const readiness = rulesReadiness(
    adoption,
    preparation.category_rules ? await listStores(services) : undefined,
  );
  preparation.execution_readiness = readiness;
  await work.persist();
  requireNone(readiness.blocking_items, '采用前 Readiness 未通过：');
}

export function areImagesPossible({ plan, product }: Adoption): void {
  const { blocking_items } = imageReadiness(plan, product);
  const policy = blockingItems('execution_policy', [
    [
      'execution_policy_missing',
      'execution_policy',
      !plan.execution_policy && '还没有选择商品图片从哪里来',
      '请选择商品图片用照片，还是由AI制作',
    ],
  ]);
  requireNone([...blocking_items, ...policy], '图片还不能制作：');
}

function rulesReadiness({ work, product: { form } }: Adoption, stores?: StoreRecord[]): ReadinessResult {
  return p2Readiness({ form, stores, categoryRules: work.job.preparation.category_rules });
}

/** The seller reads the reasons. Clients get the items as well, with what can be done about them. */
export function requireNone(
  blocking_items: BlockingItem[],
  refusal: string,
  { code, textOf = ({ reason }) => reason }: { code?: string; textOf?: (item: BlockingItem) => string } = {},
): void {
  if (blocking_items.length === 0) return;
  const reasons = blocking_items.map(textOf).join('；');
  throw Object.assign(new Refusal(refusal + reasons, { code }), { blocking_items });
}
