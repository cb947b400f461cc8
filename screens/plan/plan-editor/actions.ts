import { categoryNames, storeOptions } from '../../../contract/drafts.ts';
import type { TitleSource } from '../../../contract/product-plan.ts';
import { ask } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { settleTyping } from '../../kit/typed-text.ts';
import type { ActionOptions, OpenProduct, PlannedJob } from '../open-product/index.ts';
import { PLAN_INSTRUCTION } from '../plan-steps.ts';
import { productInstructionScope } from '../shared.ts';
import { isOrderedElsewhere, type PlanFacts, planFacts } from './plan-facts.ts';

/** Where the page shows how each action has ended. */
export const PLACES = {
  /** The steps that bring the plan nearer to the stores. Only the last one is of interest. */
  step: 'editor.step',
  strategy: 'editor.strategy',
  title: 'editor.title',
  hero: 'editor.hero',
} as const;

/** Has the plan proposed anew, or the part of it that the seller's wish is about. */
export function generate(product: OpenProduct, wish: string, { plan }: Pick<PlanFacts, 'plan'>) {
  const isNew = product.state().job?.preparation.operation_plan === undefined;
  return product.act(
    'sop.preparation_plan_generate',
    {
      content: wish.trim() ? wish : PLAN_INSTRUCTION,
      scope: plan ? productInstructionScope(wish) : 'full',
      unified_image_system: true,
      // The texts of the first plan fill the draft.
      ...(isNew && { product_plan_mode: true, image_content_version: 2 }),
    },
    { place: PLACES.step, work: '正在生成商品方案', saves: ['instruction'] },
  );
}

export function readRules(product: OpenProduct) {
  return product.act(
    'sop.preparation_category_rules',
    { force_refresh: true },
    { place: PLACES.step, work: '正在读取平台的类目规则' },
  );
}

export async function verifyStore(product: OpenProduct): Promise<void> {
  const view = await product.act(
    'sop.preparation_verify_store',
    {},
    { place: PLACES.step, work: '正在核实店铺' },
  );
  const { verified, error } = view?.preparation?.options ?? {};
  if (view && !verified)
    product.tell(PLACES.step, { kind: 'warning', text: `店铺没有核实：${userErrorText(error)}` });
}

/** What a store says about a product. The seller can answer for it when its page can't be read. */
export interface StoreVerdict {
  isVerified: boolean;
  /** Why it isn't. Empty when nobody has asked the store yet. */
  problem: string;
  /** The store can be asked. */
  canAsk: boolean;
}

export function storeVerdict({ form, preparation }: PlannedJob): StoreVerdict {
  const { options, issues = [] } = preparation;
  return {
    isVerified: !issues.some(({ field }) => field === 'options'),
    problem: options?.error ? userErrorText(options.error) : '',
    canAsk: Boolean(form.store_id && form.spec1) && categoryNames(form).every(Boolean),
  };
}

/** The seller has looked at the store's page themselves. */
export async function confirmStore(product: OpenProduct): Promise<void> {
  const { form } = product.state().job ?? {};
  if (!form) return;
  const names = [form.spec1, form.spec2].filter(Boolean).join('、');
  const agreed = await ask({
    title: '自己确认店铺要求',
    content: `请在店铺后台的“发布新商品”页核对：类目是 ${categoryNames(form).join(' / ')}，规格名称可以用 ${names}。`,
    okText: '确认无误',
    cancelText: '返回',
  });
  if (!agreed) return;
  const confirmation = { options_confirmation: { selection: storeOptions(form) }, basics_only: true };
  await product.act('sop.preparation_confirm', confirmation, { place: PLACES.step });
}

export function savePolicy(product: OpenProduct, { policy }: Pick<PlanFacts, 'policy'>) {
  return product.act(
    'sop.preparation_plan_policy_save',
    { execution_policy: policy },
    { place: PLACES.step, saves: ['execution_policy'] },
  );
}

export function checkPlan(product: OpenProduct) {
  return product.act('sop.preparation_plan_readiness_check', {}, { place: PLACES.step });
}

/** Why the plan can't be adopted yet. Undefined when it can. */
export function whyNotAdopted({
  isPolicyChanged,
  preview,
  blocking,
  openHits,
  isTitleChanged,
}: PlanFacts): string | undefined {
  if (isPolicyChanged) return '先保存“图片与发布”的设置';
  if (!preview) return '先检查方案';
  if (blocking.length > 0) return `还有 ${blocking.length} 项要处理`;
  if (openHits.length > 0) return `还有 ${openHits.length} 处违禁词要确认`;
  return isTitleChanged ? '先保存最终标题' : undefined;
}

/** With `goes_on`, images are made and the listing gets its publish tasks, as the seller has decided for the plan. */
export async function adopt(product: OpenProduct, { goes_on }: { goes_on: boolean }): Promise<void> {
  settleTyping();
  const { job, unsaved } = product.state();
  if (!job) return;
  // The seller may have typed something just before the click.
  const facts = planFacts({ job, unsaved }, true);
  const reason = whyNotAdopted(facts);
  if (reason) return product.tell(PLACES.step, { kind: 'warning', text: reason });

  const { policy, confirmedHits: confirmed_rule_hits } = facts;
  const options: ActionOptions = { place: PLACES.step, work: '正在采用方案', saves: ['rule_hits'] };
  const view = isOrderedElsewhere(policy)
    ? await product.act('sop.preparation_listing_prepare', { confirmed_rule_hits }, options)
    : await product.act(
        'sop.preparation_plan_adopt',
        { confirmed_rule_hits, execution_policy: policy, ...(!goes_on && { defer_production: true }) },
        options,
      );
  if (!view) return tellWhetherAdopted(product);
  const { image_auto_start: start } = view;
  if (!start || !('error' in start)) return;
  const text = `方案已采用，图片生产未启动：${userErrorText(start.error)}`;
  product.tell(PLACES.step, { kind: 'warning', text });
}

/** What follows on an adoption may fail. The plan stays adopted. */
async function tellWhetherAdopted(product: OpenProduct): Promise<void> {
  await product.read();
  const { job, outcomes } = product.state();
  if (job?.preparation.operation_plan?.state !== '已采用方案') return;
  const text = `方案已采用，还没有继续上架：${outcomes[PLACES.step]?.text ?? ''}`;
  product.tell(PLACES.step, { kind: 'warning', text });
}

export function continueListing(product: OpenProduct) {
  return product.act('sop.preparation_plan_continue', {}, { place: PLACES.step, work: '正在继续上架' });
}

/** Makes the draft as it is now the adopted plan. Nothing is made or listed yet. */
export function adoptAgain(product: OpenProduct) {
  const { adopted_rule_hits = [] } = product.state().job?.preparation.operation_plan ?? {};
  return product.act(
    'sop.preparation_plan_adopt',
    { confirmed_rule_hits: adopted_rule_hits.map(({ id }) => id), defer_production: true },
    { place: PLACES.step, work: '正在重新采用方案', done: '已按现在的商品重新采用方案' },
  );
}

const TITLE_WISH = '根据已确认商品事实重新拟一个30字标题';

/** Asks a model for another title. The same request would get the same one again. */
export function proposeTitle(product: OpenProduct, count: number) {
  const wish = product.state().unsaved.instruction?.trim() || TITLE_WISH;
  return product.act(
    'sop.preparation_plan_generate',
    { scope: 'title', content: `${wish}；标题建议第${count}次` },
    { place: PLACES.title, work: '正在生成标题', saves: ['final_title'] },
  );
}

export function saveTitle(product: OpenProduct, title: string, source: TitleSource) {
  return product.act(
    'sop.preparation_plan_title_set',
    { title, source },
    { place: PLACES.title, done: '标题已保存', saves: ['final_title'] },
  );
}
