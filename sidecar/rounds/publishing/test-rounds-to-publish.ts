import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { AnyAction, RoundAnswer, RoundContent } from '../../../contract/rounds/actions.ts';
import type { MultiLinkStart, MultiLinkTaskRow, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { openRecords } from '../../database.ts';
import { FORM, png, writeFiles } from '../../drafts/test-draft.ts';
import type { Script } from '../../protocol/script.ts';
import { sampleStores } from '../../sample-stores.ts';
import type { Store } from '../../stores.ts';
import { startSidecar, testRoot, until, writeIn, writeScript } from '../../test-process.ts';
import { writeFinishedRound } from '../test-finished-round.ts';

/** The last one never answers. */
export const STORES = ['recstore01', 'recstore02', 'recstore05'];
export const LINKS = ['link-1', 'link-2', 'link-3'];
export const DAY = '2027-01-05';
export const MORNING = `${DAY}T08:00:00.000Z`;
export const NINE = `${DAY}T09:00:00.000Z`;

interface Options {
  /** How many rounds the product has. Their links have different titles, unless `title` gives others. */
  rounds?: number;
  title?(link: number, round: number): string;
  /** What the second store does. */
  on_submission?: Store['on_submission'];
  /** The stores that the product itself is for. */
  target_stores?: string[];
}

/** A product with finished rounds of three links, at eight in the morning. */
export async function withRounds(t: TestContext, options: Options = {}) {
  const { rounds = 1, title = titleOf, on_submission = 'take', target_stores = STORES } = options;
  const root = testRoot();
  const stores = sampleStores(new Date(MORNING));
  const setStore = (record_id: string, change: Partial<Store>) => {
    Object.assign(stores.find(store => store.record_id === record_id) as Store, change);
    writeIn(root, 'runtime/sidecar-fixtures/stores.json', stores);
  };
  setStore('recstore02', { on_submission });
  const script = (change: Partial<Script> = {}) => writeScript(root, { now: MORNING, step_ms: 1, ...change });
  script();
  let sidecar = startSidecar(t, root);
  const invoke = ((type, payload) => sidecar.invoke(type, payload as never)) as typeof sidecar.invoke;
  const folder = writeFiles(join(root, '素材'), { '主图/1.png': png('main'), 'SKU/1.png': png('sku') });
  const { id } = await invoke('builder.create', {});
  const { revision } = await invoke('builder.import_folder', { id, folder });
  const form = { ...FORM, store_id: 'recstore01', store_ids: target_stores, publish_date: DAY };
  await invoke('builder.save', { id, revision, form });
  await invoke('builder.commit', { id });
  const { steps } = await invoke('builder.authorize', { id });
  const parent_record_id = steps?.product?.id ?? '';
  const records = await openRecords(join(root, 'runtime/app.db'));
  const plans: string[] = [];
  for (let round = 1; round <= rounds; round += 1)
    plans.push(
      await writeFinishedRound(root, records, {
        parent_record_id,
        store_record_ids: STORES,
        link_count: LINKS.length,
        photo: async shade => png(`image ${shade}`),
        title: link => title(link, round),
      }),
    );
  records.close();
  const [plan_id = ''] = plans;

  // biome-ignore lint/suspicious/noExplicitAny: each action has an answer of its own, which the test reads
  const act = <A extends keyof AnyAction>(action: A, content: RoundContent<A>): Promise<any> =>
    invoke('tasks.multi_link', { action, ...content } as never);
  const row = async (plan = plan_id) => {
    const { rows }: RoundAnswer<'v2_task_list'> = await act('v2_task_list', { publish_date: DAY });
    return rows.find(row => row.plan_id === plan) as MultiLinkTaskRow;
  };
  return {
    root,
    draft_id: id,
    parent_record_id,
    plans,
    plan_id,
    invoke,
    act,
    row,
    script,
    setStore,
    /** All links of the first round in all of its stores, now. */
    request: (change: Partial<MultiLinkStart> = {}): MultiLinkStart => ({
      selections: [{ plan_id, link_ids: LINKS }],
      store_record_ids: STORES,
      mode: '立即',
      scheduled_at: null,
      start_request_id: randomUUID(),
      restart_confirmed: false,
      duplicate_confirmed: false,
      ...change,
    }),
    reached: (phase: RoundPhase, plan = plan_id) => until(async () => (await row(plan)).state === phase),
    /** How far each link is in each store. */
    async states(plan = plan_id) {
      const { links } = await row(plan);
      return links.map(({ executions }) => executions.map(({ state }) => state));
    },
    /** How often each link was published, by store and title. */
    async published() {
      const runs = await invoke('runs.list', { status: '已发布', limit: 200 });
      const own = runs.filter(({ created_at }) => created_at >= MORNING);
      return own.map(({ store, product_title }) => `${store} ${product_title}`).toSorted();
    },
    /** Ends the sidecar in the middle of what it does. */
    async kill() {
      script({ step_ms: 60_000, rules: [{ type: 'system.ping', do: 'exit' }] });
      void invoke('system.ping');
      await sidecar.exited;
      script();
      sidecar = startSidecar(t, root);
    },
    async reopen(change: Partial<Script>) {
      await sidecar.end();
      script(change);
      sidecar = startSidecar(t, root);
    },
  };
}

function titleOf(link: number, round: number): string {
  return `第${round}轮第${link}款加厚陶瓷马克杯带盖勺大容量办公室家用早餐牛奶咖啡`.slice(0, 30);
}
