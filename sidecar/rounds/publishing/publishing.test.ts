import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { AnyAction, RoundAnswer, RoundContent } from '../../../contract/rounds/actions.ts';
import type { MultiLinkStart, MultiLinkTaskRow, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { openRecords } from '../../database.ts';
import { FORM, png, writeFiles } from '../../drafts/test-draft.ts';
import { sampleStores } from '../../sample-stores.ts';
import type { Store } from '../../stores.ts';
import { startSidecar, testRoot, writeIn, writeScript } from '../../test-process.ts';
import { writeFinishedRound } from '../test-finished-round.ts';
import { until } from '../test-round.ts';

const STORES = ['recstore01', 'recstore02', 'recstore05'];
const DAY = '2027-01-05';

/** A product with finished rounds, in front of a store that publishes, one that refuses, and one that never answers. */
async function withRounds(
  t: TestContext,
  { rounds = 1, title, refuses = true }: { rounds?: number; title?: () => string; refuses?: boolean } = {},
) {
  const root = testRoot();
  const [first, second, ...others] = sampleStores(new Date()) as [Store, Store, ...Store[]];
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', [
    first,
    { ...second, ...(refuses && { on_submission: 'refuse' }) },
    ...others,
  ]);
  writeScript(root, { step_ms: 5 });
  let sidecar = startSidecar(t, root);
  const folder = writeFiles(join(root, '素材'), { '主图/1.png': png('main'), 'SKU/1.png': png('sku') });
  const { id } = await sidecar.invoke('builder.create', {});
  const { revision } = await sidecar.invoke('builder.import_folder', { id, folder });
  const form = { ...FORM, store_id: 'recstore01', store_ids: STORES, publish_date: DAY };
  await sidecar.invoke('builder.save', { id, revision, form });
  await sidecar.invoke('builder.commit', { id });
  const { steps } = await sidecar.invoke('builder.authorize', { id });
  const parent_record_id = steps?.product?.id ?? '';
  const records = await openRecords(join(root, 'runtime/app.db'));
  const plans: string[] = [];
  for (let round = 0; round < rounds; round += 1)
    plans.push(
      await writeFinishedRound(root, records, {
        ...{ parent_record_id, store_record_ids: STORES, link_count: 3 },
        photo: async shade => png(`image ${shade}`),
        title,
      }),
    );
  records.close();

  // biome-ignore lint/suspicious/noExplicitAny: each action has an answer of its own, which the test reads
  const act = <A extends keyof AnyAction>(action: A, content: RoundContent<A>): Promise<any> =>
    sidecar.invoke('tasks.multi_link', { action, ...content } as never);
  const rows = async (): Promise<MultiLinkTaskRow[]> =>
    ((await act('v2_task_list', { publish_date: DAY })) as RoundAnswer<'v2_task_list'>).rows;
  const row = async (plan = plans[0]) =>
    (await rows()).find(({ plan_id }) => plan_id === plan) as MultiLinkTaskRow;
  const start = (change: Partial<MultiLinkStart> = {}): MultiLinkStart => ({
    selections: [{ plan_id: String(plans[0]), link_ids: ['link-1', 'link-2', 'link-3'] }],
    store_record_ids: STORES,
    ...{ mode: '立即', scheduled_at: null, start_request_id: randomUUID() },
    ...{ restart_confirmed: false, duplicate_confirmed: false },
    ...change,
  });
  return {
    root,
    plans,
    act,
    row,
    start,
    invoke: (...request: Parameters<typeof sidecar.invoke>) => sidecar.invoke(...request),
    reached: (phase: RoundPhase, plan?: string) => until(async () => (await row(plan)).state === phase),
    async restart() {
      await sidecar.end();
      sidecar = startSidecar(t, root);
    },
  };
}

test('each link is once in each store, whatever the stores do', async t => {
  const { act, row, start, reached } = await withRounds(t);
  const request = start();
  const replies = await Promise.all([act('v2_task_start', request), act('v2_task_start', request)]);
  assert.deepEqual(
    replies.map(({ start_confirmed }) => start_confirmed),
    [true, true],
  );
  await reached('uncertain');
  const { links } = await row();
  assert.deepEqual(
    links.map(({ executions }) => executions.map(({ state }) => state)),
    Array(3).fill(['success', 'failed', 'uncertain']),
  );
});
