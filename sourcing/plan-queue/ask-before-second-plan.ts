import { modelPriceNow } from '../../contract/model-price.ts';
import { rangeText } from '../../contract/money.ts';
import type { QueuedPreview } from '../../contract/sourcing/records.ts';
import { isGenerated, readPlan } from './plan-state.ts';
import type { RunSurroundings } from './surroundings.ts';

/** The run can't begin anything more now. Its record stays in the queue. */
export class Interrupted extends Error {}

/** Another record of the same offer may have led to a plan. The most useful ones stand first. */
const WITH_PLAN = ['generated', 'needs_review', 'failed', 'skipped'] as const;

/** Asks the seller about an earlier plan of the same offer. Undefined when they want another one. */
export async function otherPlan(
  surroundings: RunSurroundings,
  { record_id, source, expanded_skus }: QueuedPreview,
): Promise<{ plan_id: string; failure_reason: string } | undefined> {
  const { invoke, ask } = surroundings;
  for (const status of WITH_PLAN) {
    const query = { offer_id: source.id ?? '', status, page_size: 100 };
    const { items } = await invoke('sourcing1688.records_list', query);
    for (const { id, plan_id, title } of items) {
      const plan = id !== record_id && plan_id ? await readPlan(surroundings, plan_id) : undefined;
      // The seller may have deleted it.
      if (!plan || plan === 'deleted') continue;
      const name = plan.preparation.name || title;
      const known = rangeText((plan.form.skus ?? []).map(({ price }) => Number(price)));
      const wanted = rangeText(expanded_skus.flatMap(({ active, price }) => (active ? Number(price) : [])));
      // The supplier may ask another price by now.
      const difference = !known || known === wanted ? '' : `它的售价是 ${known}，这次是 ${wanted}。`;
      const answer = await ask(record_id, {
        title: '这款货源已有商品方案',
        message: isGenerated(plan)
          ? `这款已有商品方案“${name}”。${difference}再生成一个，${await modelPriceNow(invoke)}。`
          : `这款已有失败方案《${name}》。${difference}可以打开它继续，也可以另外新建。`,
        buttons: ['使用已有方案', '仍然新建'],
      });
      if (answer === undefined) throw new Interrupted();
      return answer === 0 ? { plan_id, failure_reason: `已使用方案“${name}”` } : undefined;
    }
  }
  return undefined;
}
