import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { CommandType } from '../../../contract/commands/index.ts';
import type { ExecutionPolicy } from '../../../contract/products/plan.ts';
import { type Between, PIXEL } from '../../../host/sop-api/test-service.ts';
import { openProposal, WHOLE_POLICY } from './test-plan.ts';

/** The listing keeps the images that are in its draft, and gets its publish tasks. */
export const BY_ITSELF: ExecutionPolicy = {
  ...WHOLE_POLICY,
  publish_mode: 'auto',
  auto_task_generation: true,
};
/** Both may reach a store. */
export const STEPS = ['builder.commit', 'builder.authorize'] as const;

/** A product whose whole plan can be adopted, and how often each step was sent for it. `around` sees the check before, too. */
export async function openHandOver(t: TestContext, around: Between = invoke => invoke as never) {
  const sent: CommandType[] = [];
  const product = await openProposal(t, {}, invoke => {
    const send = around(invoke);
    return async (type, payload) => {
      const isStep = STEPS.some(step => step === type);
      if (isStep) sent.push(type);
      return isStep || type === 'builder.check' ? send(type, payload) : invoke(type, payload as never);
    };
  });
  const { root, publish, act, adopt, read, fill, invoke, builder_id: id } = product;
  await fill({ skus: (await read()).form?.skus?.map(sku => ({ ...sku, price: 37.5 })) });
  mkdirSync(join(root, 'chosen'));
  for (const [category, sku_id] of [['main'], ['detail'], ['sku', 's1'], ['sku', 's2']] as const) {
    const path = join(root, 'chosen', `${category}-${sku_id}.png`);
    writeFileSync(path, Buffer.concat([PIXEL, Buffer.from(path)]));
    const { revision } = await invoke('builder.get', { id });
    await invoke('builder.add_images', { id, revision, paths: [path], category, sku_id });
  }
  await act('category_rules');
  const rows = ['s1', 's2'].map(sku_id => ({ sku_id, sale_content: sku_id }));
  await act('plan_sku_refresh', { plan_revision: 1, rows });

  const progress = async () => {
    const { operation_plan: plan } = (await read()).preparation;
    return [plan?.builder_handoff?.status, plan?.task_handoff?.status];
  };
  return {
    ...product,
    sent,
    progress,
    adoptLater: () => adopt({ execution_policy: BY_ITSELF, defer_production: true }),
    /** The seller goes on, and sees how far the listing is. */
    async handOver() {
      await act('plan_continue').catch(() => {});
      return progress();
    },
    /** The seller does the step on the draft's own page. */
    async byHand(type: (typeof STEPS)[number]): Promise<void> {
      await publish(type, id);
    },
  };
}
