/*
 * Mounts the page against a fake `listingApp.invoke` and judges it by its verdict text, its
 * buttons and the order of the requests it sends. A request is answered from the test's own
 * `answers` first and from `usual` otherwise. Most answers read the shared `draft` and `job` at
 * the time of the call, so assigning these variables plays a change made elsewhere, which the page
 * meets at its next read. `beforeEach` has to rebuild them before `open` mounts the page; `press`
 * and `settle` then give it time to react.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { localDay } from '../../contract/days.ts';
import type { Draft, DraftCheck, DraftSku, DraftState } from '../../contract/listings/drafts.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import type { TaskPhase } from '../../contract/task-phases.ts';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import type { Navigate, PlanHandoff } from '../kit/navigate.ts';
import { typeInto } from '../kit/test-typing.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { HandoffPage } from './planned-listing-page.tsx';
import { PLAN, testListing, testPlannedJob } from './test-listing.ts';

/**
 * The answer of a check that finds nothing. Tests spread it to build a failing one.
 */
const PASSED = { ok: true, requires_confirmation: false, errors: [], warnings: [], store_reviews: [] };

let draft: Draft;
let job: PlannedJob;
let root: Root;
/** The page takes no answer that is older than those of the tests before. */
let revisions = 0;
/** What was sent that changes or checks something, and the pages that were opened. */
let sent: string[];
/**
 * What a test answers differently. It may be replaced while the page is open, as it is looked up
 * on each request.
 */
let answers: Record<string, (payload: unknown) => unknown>;

/**
 * Replaces the draft instead of changing it, and leaves the revision as it was. The product's id
 * in `steps` stands for the record that was created.
 */
function moveTo(state: DraftState): Draft {
  draft = { ...draft, state, phase: state, steps: { product: { id: 'rec1' } } };
  return draft;
}

/**
 * Functions and not values, so that `draft` and `job` are taken when the request comes and not
 * when this table is built.
 */
const usual: typeof answers = {
  'sop.get': () => job,
  'builder.get': () => draft,
  'builder.check': () => PASSED as unknown as DraftCheck,
  'builder.commit': () => moveTo('created'),
  'builder.authorize': () => moveTo('ready'),
  'sop.preparation_listing_save': () => job,
  'sop.preparation_oneclick_status': () => ({ set: { slots: [] } }),
  'stores.list': () => [{ record_id: 's1', name: '一店', fields: { 是否启用: '是' } }],
  'builder.spec_options': () => ({ names: ['规格'], complete: true }),
  'builder.category_attributes': () => ({ fields: [], sources: [], warnings: [] }),
};
/**
 * Requests that only read are left out of `sent`. 'sop.image_status' isn't among them, so a test
 * that makes the page ask for it has to filter it out.
 */
const READS =
  /^(app\.info|sop\.(get|preparation_oneclick_status)|builder\.(get|list|spec|category|preview).*|stores\.(list|samples))$/;

async function invoke(type: string, payload?: unknown) {
  // Shortens 'builder.check' to 'check' and 'sop.preparation_verify_store' to 'verify_store'.
  // Other names, such as 'sop.image_pause', stay whole.
  if (!READS.test(type)) sent.push(type.replace(/^(builder\.|sop\.preparation_)/, ''));
  // The copy keeps the page from sharing objects with the test's variables. A request that has no
  // answer, or whose answer returns nothing, gets an empty list; an answer that throws rejects the
  // request.
  const answer = structuredClone((await (answers[type] ?? usual[type])?.(payload)) ?? []) as Draft;
  // Shifts the copy only. With `revisions` at 20, a draft of revision 2 reaches the page as 22,
  // while the test still counts from 2.
  if (answer.revision) answer.revision += revisions;
  return answer;
}
Object.assign(window, { listingApp: { invoke } });
// Dialogs opened through antd's static functions render outside the page's tree and take their
// settings from here. Without motion they come and go at once.
ConfigProvider.config({
  holderRender: dialog => <ConfigProvider theme={{ token: { motion: false } }}>{dialog}</ConfigProvider>,
});

/**
 * Notes where the page wants to go, as '→ tasks' or, with a hand-off, '→ builder v2', and reports
 * success without leaving.
 */
const navigate: Navigate = async (to, handoff) => {
  sent.push(`→ ${to}${handoff ? ` ${handoff.frozen_version_id}` : ''}`);
  return true;
};

/**
 * Mounts a new root on the same element, so a test that opens the page twice has to unmount the
 * first one.
 */
async function open(handoff: Partial<PlanHandoff> = {}): Promise<void> {
  const plan = { product_plan_id: PLAN, frozen_version_id: 'v1', target_platform: '拼多多', ...handoff };
  root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(<HandoffPage handoff={plan} navigate={navigate} leaveGuard={{ current: null }} />),
  );
  await settle();
}

/** Waits until the automatic check is done. */
const settle = () => act(() => pause(450));

const buttons = () => [...document.querySelectorAll('button')];
/**
 * The first button in the document whose text contains the label. Dialogs count too, since the
 * search isn't limited to the page's root.
 */
const button = (label: string) => buttons().find(({ textContent }) => textContent?.includes(label));
const standing = () => document.querySelector('.verdict-standing')?.textContent;

/**
 * A missing or disabled button does nothing here, so the mistake shows in the assertion that
 * follows.
 */
async function press(label: string): Promise<void> {
  await act(async () => button(label)?.click());
  await settle();
}

beforeEach(() => {
  // Polling stands still until a test moves the clock. `setTimeout` stays real, which `settle` and
  // the other pauses depend on.
  mock.timers.enable({ apis: ['setInterval'] });
  mock.method(document, 'hasFocus', () => true);
  sessionStorage.clear();
  draft = testListing();
  job = testPlannedJob();
  sent = [];
  answers = {};
  // The next test stays ahead of this one as long as a test raises its draft by fewer than ten
  // revisions.
  revisions += 10;
});
// Unmounting comes first, so that the page can clear its intervals while the mocked clock still
// exists.
afterEach(async () => {
  await act(async () => root.unmount());
  mock.timers.reset();
});

test('a listing that lacks nothing is checked by itself, and then published as it was adopted', async () => {
  await open();
  assert.match(standing() ?? '', /审核通过/);
  assert.deepEqual(sent, ['check']);
  await press('确认发布');
  // The first check ran by itself on opening. The click checks once more before anything is
  // created, and the tasks page opens last.
  assert.deepEqual(sent, ['check', 'check', 'commit', 'authorize', '→ tasks']);
  assert.ok(sessionStorage.getItem('publish.handoff'));
});

test('nothing is created from a plan that was adopted again while the page is open', async () => {
  await open();
  // The new adoption arrives together with a passing check, between the click and the creation.
  // The commit must be missing although the check found nothing.
  answers['builder.check'] = () => {
    job = testPlannedJob({}, { adopted_version: { id: 'v2', builder_id: 'b' } as never });
    return PASSED;
  };
  await press('确认发布');
  assert.deepEqual(sent, ['check', 'check']);
  assert.match(standing() ?? '', /已不是当前采用的方案/);
  await press('按新方案继续');
  assert.equal(sent.at(-1), '→ builder v2');
});

test('no content is prepared for a plan that the seller has not seen: it could publish by itself', async () => {
  job = testPlannedJob({ issues: [{ field: 'skus', message: '' }] });
  await open();
  // Only the stored job changes, so the page still offers the button of the old plan. Reads aren't
  // noted, hence the empty list allows the page to look the plan up first.
  job = testPlannedJob({}, { adopted_version: { id: 'v2', builder_id: 'b' } as never });
  sent = [];
  await press('准备内容');
  assert.deepEqual(sent, []);
  assert.match(standing() ?? '', /已不是当前采用的方案/);
});

test('one click prepares a listing that has what its stores demand, and it goes on by itself after a stop', async () => {
  const issue = (field: string) => ({ field, message: field });
  // Gives the job one issue for each field and ties it to the current draft. Without fields
  // nothing is left to prepare.
  const withIssues = (...fields: string[]) => {
    job = testPlannedJob({ issues: fields.map(issue) }, {}, draft);
    return job;
  };
  const missing = '属性“产地”没有填写';
  // The check fails until the draft has an attribute, which keeps the button disabled in the first
  // part of the test.
  answers = {
    'builder.check': () =>
      draft.form.attributes?.length ? PASSED : { ...PASSED, ok: false, errors: [missing] },
    // Something else is missing then.
    'sop.preparation_verify_store': () => withIssues('skus', 'facts'),
    'sop.preparation_plan_continue': () => withIssues(),
  };
  withIssues('options', 'skus');
  await open();
  assert.match(standing() ?? '', /待补齐.*产地/);
  assert.equal(button('准备内容')?.disabled, true);

  // Plays an attribute filled in elsewhere: the higher revision makes the draft newer, and the
  // polling below brings it to the page.
  draft = { ...testListing({ attributes: [{ name: '产地', value: '浙江' }] }), revision: 2 };
  withIssues('options', 'skus');
  await act(async () => mock.timers.tick(5500));
  await settle();
  assert.match(standing() ?? '', /核对店铺要求，并确认售价 29.90 元/);
  sent = [];
  await press('准备内容');
  assert.deepEqual(sent, ['verify_store']);
  assert.match(standing() ?? '', /facts。处理后自动继续准备/);
  // The fact that stopped the preparation is there now. No button is pressed from here on, so
  // 'plan_continue' can only come from the page itself.
  withIssues('skus');
  await act(async () => mock.timers.tick(5500));
  // A separate `act` lets React take in what the first tick has brought before the clock goes on.
  await act(async () => mock.timers.tick(500));
  await settle();
  assert.deepEqual(sent, ['verify_store', 'plan_continue']);
  assert.match(standing() ?? '', /可以发布将在 .* 上架 1 个SKU/);
});

test('a check that has failed is over as soon as the preparation has checked the listing', async () => {
  answers['builder.check'] = () => {
    throw new Error('磁盘已满');
  };
  job = testPlannedJob({ issues: [{ field: 'skus', message: '' }] });
  await open();
  // Replacing the whole object also drops the failing check, so a later check would get the usual
  // answer.
  answers = {
    'sop.preparation_plan_continue': () => {
      job = testPlannedJob({}, {}, draft);
      return job;
    },
  };
  await press('准备内容');
  assert.match(standing() ?? '', /可以发布/);
});

test('prices that somebody changes during the preparation are not confirmed', async () => {
  job = testPlannedJob({ issues: ['options', 'skus'].map(field => ({ field, message: '' })) });
  answers['sop.preparation_verify_store'] = () => {
    // The price changes while the request is on its way, so the seller has agreed to another one
    // than the draft now holds.
    draft = testListing({ skus: [{ ...(draft.form.skus?.[0] as DraftSku), price: 1.9 }] });
    draft.revision += 1;
    job = testPlannedJob({ issues: [{ field: 'skus', message: '' }] }, {}, draft);
    return job;
  };
  await open();
  sent = [];
  await press('准备内容');
  assert.deepEqual(
    sent.filter(type => type !== 'check'),
    ['verify_store'],
  );
  assert.match(standing() ?? '', /售价刚刚在别处有改动.*确认售价 1.90 元/);
});

test('prices that come with the save of what the seller has just typed are not confirmed', async () => {
  const issues = [{ field: 'skus', message: '' }];
  // Raises the revision and rebuilds the job from the same draft, so that both sides agree on what
  // is stored.
  const take = (form: Draft['form']) => {
    draft = { ...draft, revision: draft.revision + 1, form };
    job = testPlannedJob({ issues }, {}, draft);
  };
  job = testPlannedJob({ issues });
  answers['builder.save'] = payload => {
    const { revision, form } = payload as Draft;
    // The page sends back the shifted revision, so the shift is added here too. A save based on an
    // older draft is refused as a conflict.
    if (revision !== draft.revision + revisions) throw new Error(REVISION_CONFLICT);
    take(form);
    return draft;
  };
  await open();
  // Stored behind the page's back: its next save is based on the old revision and meets the
  // conflict.
  take({ ...draft.form, skus: [{ ...(draft.form.skus?.[0] as DraftSku), price: 1.9 }] });
  await typeInto(document.querySelector('[data-column=库存]') as HTMLInputElement, '7');
  await press('准备内容');
  // Both edits survive: the price 1.9 from elsewhere and the stock 7 that was typed.
  assert.deepEqual([draft.form.skus?.[0]?.price, draft.form.skus?.[0]?.stock], [1.9, 7]);
  assert.doesNotMatch(sent.join(' '), /plan_continue|sku_confirm/);
  assert.match(standing() ?? '', /售价刚刚在别处有改动/);
});

test('a preparation that was stopped does not confirm another price by itself', async () => {
  job = testPlannedJob({ issues: [{ field: 'options', message: '' }] });
  answers['sop.preparation_verify_store'] = () => {
    job = testPlannedJob({
      issues: [
        { field: 'facts', message: '缺少事实' },
        { field: 'skus', message: '' },
      ],
    });
    return job;
  };
  await open();
  await press('准备内容');
  assert.match(standing() ?? '', /自动继续准备/);
  // While the preparation waits for the missing fact, the price becomes 19.90. The fact is then
  // settled too, which would otherwise let it go on by itself.
  draft = testListing({ skus: [{ ...(draft.form.skus?.[0] as DraftSku), price: 19.9 }] });
  draft.revision += 1;
  job = testPlannedJob({ issues: [{ field: 'skus', message: '' }] }, {}, draft);
  sent = [];
  await act(async () => mock.timers.tick(5500));
  await settle();
  await act(async () => mock.timers.tick(500));
  assert.deepEqual(sent, ['check']);
  assert.match(standing() ?? '', /确认售价 19.90 元/);
});

test('a listing whose images are made is kept as a task, or goes on with the photos although somebody makes them', async () => {
  const reason = '图片尚未完成逐张验收';
  // Taken from the job that `beforeEach` built, before the variable is assigned again below.
  const listing_handoff = { ...(job.preparation.listing_handoff as object), publish_ready: false, reason };
  const requests = { r: { module: 'images', state: 'claimed' } };
  const issues = [{ field: 'images', message: reason }];
  job = testPlannedJob({ issues, requests, listing_handoff } as never, { image_request_id: 'r' });
  await open();
  assert.match(standing() ?? '', /图片待完成，任务尚不可发布/);
  assert.equal(button('确认发布')?.disabled, true);
  sent = [];
  await press('保存为待上架任务');
  assert.deepEqual(sent, ['listing_save']);
  assert.match(standing() ?? '', /已保存为待上架任务。图片待完成，任务尚不可发布。/);

  let policy: unknown;
  answers['sop.preparation_listing_prepare'] = payload => {
    policy = (payload as { execution_policy: unknown }).execution_policy;
    job = testPlannedJob({}, { adopted_version: { id: 'v2', builder_id: 'b' } as never });
    return job;
  };
  await press('改用自己的图');
  // The click has only opened the question, so nothing new was sent. The last button of the dialog
  // is the one that agrees.
  assert.deepEqual(sent, ['listing_save']);
  await act(async () =>
    [...document.querySelectorAll<HTMLElement>('.ant-modal-confirm button')].at(-1)?.click(),
  );
  await settle();
  // Preparing with the photos brings version v2, and the page follows it with a new hand-off.
  assert.deepEqual(sent.slice(1, 3), ['listing_prepare', '→ builder v2']);
  assert.deepEqual(policy, { ai_image_generation: false, uses_photos: true });
});

test('the program stops making images before their listing gets the photos', async () => {
  const order = { module: 'images', state: 'claimed', producer: 'image-connector-own' };
  const issues = [{ field: 'images', message: '' }];
  job = testPlannedJob({ issues, requests: { r: order } } as never, { image_request_id: 'r' });
  let state = 'working';
  answers['sop.image_status'] = () => [{ id: 'plan', state }];
  answers['sop.image_pause'] = () => {
    // The image that is under way comes a little later.
    setTimeout(() => {
      state = 'paused';
    }, 200);
  };
  answers['sop.preparation_listing_prepare'] = () => {
    // Notes how the images stood when the preparation came. 'working' in this place would mean
    // that the page didn't wait for the pause to take effect.
    sent.push(state);
    return job;
  };
  await open();
  await press('改用自己的图');
  assert.match(document.body.textContent, /改回AI图片，没有变化的会沿用，不再付费/);
  sent = [];
  await act(async () =>
    [...document.querySelectorAll<HTMLElement>('.ant-modal-confirm button')].at(-1)?.click(),
  );
  // Real time, long enough for the 200 ms after which the images count as paused and for the page
  // to notice it.
  await act(() => pause(1500));
  const steps = sent.filter(type => type !== 'sop.image_status' && type !== 'check');
  assert.deepEqual(steps.slice(0, 3), ['sop.image_pause', 'listing_prepare', 'paused']);
});

test('a listing is published today when its day is over', async () => {
  draft = testListing({ publish_date: '2020-01-05' });
  let saved: Draft['form'] | undefined;
  answers['builder.save'] = payload => {
    saved = (payload as Draft).form;
    // Draft and job move on together. If only the draft did, the page would take the job for
    // outdated and read it again.
    draft = { ...draft, form: saved, revision: draft.revision + 1 };
    job = testPlannedJob({}, {}, draft);
    return draft;
  };
  await open();
  await settle();
  assert.equal(saved?.publish_date, localDay(new Date()));
});

test('a SKU gets its image from the computer when the seller uses their own', async () => {
  // An empty image makes the SKU's picture the place to add one.
  draft = testListing({ skus: [{ ...draft.form.skus?.[0], id: 'k', image: '' } as never] });
  const execution_policy = { ai_image_generation: false };
  job = testPlannedJob({}, { adopted: { ...job.preparation.operation_plan?.adopted, execution_policy } });
  answers['builder.pick_images'] = () => draft;
  await open();
  await act(async () => document.querySelector<HTMLElement>('.sku-picture')?.click());
  await press('从电脑上传图片');
  assert.ok(sent.includes('pick_images'));
});

test('a new SKU gets what it lacks before its plan has to be adopted again', async () => {
  const listing_handoff = { ready: false, reason: '请补充SKU文案' } as never;
  const added = { ...emptySku('new'), code: 'N', value1: '小号', price: 9.9 };
  // Starts from a fresh listing each time, so the second call replaces the incomplete SKU instead
  // of adding a third.
  const addSku = (sku: DraftSku) => {
    draft = testListing({ skus: [...(testListing().form.skus ?? []), sku] });
    job = testPlannedJob({ listing_handoff }, {}, draft);
  };
  addSku({ ...added, value1: '' });
  await open();
  // The SKU without a value is named first, although the hand-off already isn't ready. The plan is
  // mentioned only after the SKU is complete.
  assert.match(standing() ?? '', /还没有填好：第 2 个SKU/);
  assert.equal(button('保存为待上架任务')?.disabled, true);
  addSku(added);
  await act(async () => mock.timers.tick(5500));
  await settle();
  assert.match(standing() ?? '', /重新采用方案/);
});

test('a spec that the seller has given up comes back with the texts of the plan', async () => {
  const sku_copy = [{ id: 'k', value1: '大号', value2: '两个', fact_ids: [] }];
  const sku_plan = { dimensions: [{ dimension: 'spec2', spec_name: '数量' }] } as never;
  const listing_handoff = { ready: false } as never;
  // The plan has a second spec, 数量, with the value 两个, and the draft has given it up. Both the
  // name and the value have to return.
  job = testPlannedJob({ listing_handoff }, { adopted: { title: draft.form.title, sku_copy, sku_plan } });
  answers['builder.save'] = payload => {
    draft = { ...draft, ...(payload as Draft), revision: draft.revision + 1 };
    return draft;
  };
  await open();
  await press('改回方案内容');
  await act(() => pause(1000));
  assert.deepEqual([draft.form.spec2, draft.form.skus?.[0]?.value2], ['数量', '两个']);
});

test('a commit without an answer is never repeated by itself, and only when the seller has looked for its record', async () => {
  // Started and still in work: the page waits and offers no second commit.
  job = { ...job, commit_started: true, in_work: true };
  await open();
  assert.match(standing() ?? '', /正在创建商品记录.*15 分钟/);
  assert.equal(button('确认发布')?.disabled, true);
  // The work has ended without a result, so nobody can tell whether the record exists. The click
  // below therefore sends nothing until the seller has answered.
  job = { ...job, in_work: undefined };
  await act(async () => mock.timers.tick(5500));
  await settle();
  assert.match(standing() ?? '', /可能已经创建.*D1/);
  sent = [];
  await press('确认发布');
  assert.deepEqual(sent, []);
  await press('没有，继续创建');
  assert.deepEqual(sent.slice(0, 2), ['check', 'commit']);
});

test('paid main images that could not get into the listing any more are only left out after a yes', async () => {
  const slots = [{ id: 'a', state: 'completed', image_path: 'a.png' }];
  // `working` is added for the status only. The answer to the pause lacks it, which tells the page
  // that the images have stopped.
  const set = { set_id: 'one', copy_confirmed: true, slots, spent_cny: 1.7 };
  answers['sop.preparation_oneclick_status'] = () => ({ set: { ...set, working: true } });
  answers['sop.preparation_oneclick_pause'] = () => ({ set });
  await open();
  sent = [];
  await press('确认发布');
  assert.match(document.body.textContent ?? '', /一键主图还在制作。.*已花的 1\.70 元不会退回/);
  await press('去看图片');
  // Going to look at the images neither pauses them nor creates anything, so the same question
  // comes up at the next click.
  assert.deepEqual(sent, ['→ plan-images']);
  sent = [];
  await press('确认发布');
  await press('不用，继续');
  // The pause comes before the check and the commit, so no further image is made for a listing
  // that is already being created.
  assert.deepEqual(sent.slice(0, 3), ['oneclick_pause', 'check', 'commit']);
});

test('a refused step says why, and the seller has to look for no record', async () => {
  const refuse = () => {
    // The job says that a commit was started, yet the page has received an error. A known refusal
    // isn't a lost answer, so the next click goes straight on.
    job = { ...job, commit_started: true };
    throw new Error('飞书暂时不可用');
  };
  await open();
  for (const step of ['commit', 'authorize']) {
    // Only the current step is refused. In the second round the commit gets its usual answer and
    // the failure moves to 'authorize'.
    answers = { [`builder.${step}`]: refuse };
    await press('确认发布');
    assert.match(standing() ?? '', /确认发布失败：飞书暂时不可用/);
  }
  assert.deepEqual(sent, ['check', 'check', 'commit', 'check', 'commit', 'authorize']);
});

test('a listing counts as published only when each of its stores has it', async () => {
  moveTo('ready');
  // One of two tasks is known and published, so the page must say 1/2 and not count the listing as
  // published.
  const task = { task_key: 'rec1:s1', display_status: '已发布', manual_state: null, is_live: false };
  job = { ...job, task_keys: ['rec1:s1', 'rec1:s2'], runtime: [task as TaskExecutionStatus] };
  await open();
  assert.match(standing() ?? '', /待处理.*1\/2 家店铺已上架/);

  // The same word as on the page of publish tasks, where the seller may have marked a task that never ran.
  const cases: [phase: TaskPhase, published_in: string[], says: RegExp][] = [
    ['failed', ['ST01'], /失败.*1\/2 家店铺已上架/],
    ['success', ['ST01', 'ST02'], /已上架.*已上架到 2 家店铺/],
  ];
  for (const [phase, published_in, says] of cases) {
    draft = { ...draft, publication: { phase, published_in, published_at: '' } };
    // The page takes up the changed draft by being mounted anew, and `open` needs the old root
    // gone.
    await act(async () => root.unmount());
    await open();
    assert.match(standing() ?? '', says);
  }

  // The draft tells it before the product was read again.
  draft = { ...draft, publication: { phase: 'running', published_in: [], published_at: '' } };
  // No keys and no tasks: the count 0/1 and the running phase have to come from the draft.
  job = { ...job, task_keys: undefined, runtime: [] };
  await act(async () => root.unmount());
  await open();
  assert.match(standing() ?? '', /进行中.*0\/1 家店铺已上架.*查看上架任务/);
});

test('a hand-off that names no plan reads nothing', async () => {
  // The id in capitals isn't taken for a plan, so the page asks the seller to come in again from
  // the plan.
  await open({ product_plan_id: PLAN.toUpperCase() });
  assert.match(document.body.textContent ?? '', /请从商品方案重新进入/);
  assert.deepEqual(sent, []);
});

test('the way to a missing field also works while the prices of one store are shown', async () => {
  HTMLElement.prototype.scrollIntoView = () => {};
  draft = testListing({ store_ids: ['s1', 's2'], spec1: '' });
  // Otherwise the first one is chosen at once.
  answers['builder.spec_options'] = () => ({ names: [] });
  await open();
  const tabs = [...document.querySelectorAll<HTMLElement>('[role=tab]')];
  // The last tab shows a single store. The assertion below makes sure that the field for the
  // spec's name is really gone before the button has to bring it back.
  await act(async () => tabs.at(-1)?.click());
  assert.equal(document.querySelector('[aria-label=规格一名称]'), null);
  await press('去填写');
  assert.equal(document.activeElement?.getAttribute('aria-label'), '规格一名称');
});

test('a listing whose last edit could not be saved does not seem to be checked for ever', async () => {
  await open();
  // Set after opening, so the page starts with a sound draft and only the edit below fails to be
  // saved.
  answers['builder.save'] = () => {
    throw new Error('磁盘空间不足');
  };
  const price = document.querySelector('[data-column=价格]') as HTMLInputElement;
  await act(async () => price.focus());
  await typeInto(price, '31.5');
  await act(async () => price.blur());
  await settle();
  // A second wait covers what follows the failed save. By then the verdict has to name the unsaved
  // edit instead of still waiting for a check.
  await settle();
  assert.match(standing() ?? '', /最近的修改没有保存/);
});
