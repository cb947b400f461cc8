/*
 * Checks the router from outside: each test builds it on a host that records its calls, sends
 * commands as the page or as the host, and compares the recorded calls or the error. The first
 * tests are tables of cases, which cover where commands go, which keys the sidecar gets and what
 * is refused. The later ones follow single situations, such as an update, a cancelled dialog or a
 * request to the page. Since the calls are compared in full and in order, an additional call fails
 * a test just as a missing one does.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { Host, Workbench } from '../collaborators.ts';
import { type Call, standInHost } from '../test-host.ts';
import { createRouter, type Router } from './index.ts';

type Sender = 'page' | 'host';

function send(router: Router, sender: Sender, type: string, payload: unknown): Promise<unknown> {
  if (sender === 'page') return router.fromPage({ type, payload });
  // The cast lets the tests send commands and payloads that the types forbid. `invoke` turns
  // `undefined` into `{}`, so the malformed payload of the host below is `null`.
  return (router.invoke as (type: string, payload: unknown) => Promise<unknown>)(type, payload);
}

/**
 * Answers like a person who closes each dialog. These functions record nothing, so a test can
 * expect no calls at all.
 */
const CANCELLED: Host['desktop'] = {
  chooseFiles: async () => null,
  chooseFolder: async () => null,
  chooseSaveTarget: async () => null,
};
/**
 * 64 lower-case hexadecimal digits. The same id in upper case is among the refused ones below.
 */
const JOB = 'a1'.repeat(32);
const round = (payload: Payload): Call => ['sidecar', 'tasks.multi_link', payload];

test('every command reaches the function or the sidecar that answers it', async () => {
  // The strict comparison tells a key with `undefined` from a missing key, so the empty fields
  // have to be listed. `usable_only` is in none of the payloads: it is added on the way to the
  // sidecar.
  const picked = {
    id: 'd',
    revision: 2,
    category: undefined,
    replace_id: undefined,
    sku_id: undefined,
    usable_only: true,
  };
  const draft = { id: 'd', revision: 2 };
  // After the payload come all calls that the command may cause, so `app.info` must cause none.
  // The attach case sends `files` of its own and must still end with the path from the dialog. A
  // `builder.commit` of the page goes to the workbench for publishing, while `builder.authorize`
  // from the host goes straight to the sidecar.
  const cases: [sender: Sender, type: string, payload: Payload, ...calls: Call[]][] = [
    ['page', 'stores.list', {}, ['sidecar', 'stores.list', {}]],
    [
      'page',
      'ui.error.log',
      { region: '首页' },
      ['log', 'ui-error {"region":"首页","message":"","stack":"","componentStack":""}'],
    ],
    ['page', 'updates.check', { ignored: 1 }, ['updates', 'updates.check']],
    ['page', 'window.theme', { theme: 'teal' }, ['theme', 'teal']],
    ['page', 'window.display', { action: 'get' }, ['display', { action: 'get' }]],
    ['page', 'app.info', {}],
    ['page', 'help.feishu_pdf', {}, ['help']],
    ['page', 'sop.list', {}, ['list']],
    ['page', 'sop.list', { rows: true }, ['rows']],
    ['page', 'sop.get', { id: JOB }, ['open', JOB]],
    ['page', 'sop.check', { id: JOB, revision: 3, other: 1 }, ['check', JOB, { revision: 3 }]],
    ['page', 'sop.execute', { id: JOB, revision: 3, other: 1 }, ['execute', JOB, { revision: 3 }]],
    ['page', 'sop.preparation_create', { name: '箱子' }, ['create', { name: '箱子' }]],
    [
      'page',
      'sop.preparation_sku_limits',
      { id: JOB, revision: 2 },
      ['act', 'sku_limits', JOB, { revision: 2 }],
    ],
    [
      'page',
      'sop.preparation_attach',
      { id: JOB, revision: 2, files: ['forged'] },
      ['files', true],
      ['attach', JOB, { revision: 2 }, ['/a.png']],
    ],
    [
      'page',
      'builder.pick_folder',
      draft,
      ['folder'],
      ['sidecar', 'builder.import_folder', { id: 'd', folder: '/folder', usable_only: true }],
    ],
    [
      'page',
      'builder.pick_images',
      draft,
      ['files', true],
      ['sidecar', 'builder.add_images', { ...picked, paths: ['/a.png'] }],
    ],
    [
      'page',
      'builder.pick_images',
      { ...draft, folder: true },
      ['folder'],
      ['sidecar', 'builder.add_images', { ...picked, paths: ['/folder'] }],
    ],
    [
      'host',
      'builder.pick_images',
      { ...draft, sku_id: 's' },
      ['files', false],
      ['sidecar', 'builder.add_images', { ...picked, sku_id: 's', paths: ['/a.png'] }],
    ],
    ['page', 'builder.link_logout', {}, ['logout']],
    [
      'page',
      'builder.link_read',
      { ...draft, url: 'u' },
      ['sidecar', 'builder.link_preview', { ...draft, goods: { goodsID: '1', goodsName: 'u' } }],
    ],
    ['page', 'builder.commit', { id: 'd' }, ['publish', 'builder.commit', 'd']],
    ['host', 'builder.authorize', { id: 'd' }, ['sidecar', 'builder.authorize', { id: 'd' }]],
  ];
  for (const [sender, type, payload, ...expected] of cases) {
    // A new host for each case keeps the calls of one case out of the next.
    const { host, calls } = standInHost();
    await send(createRouter(host), sender, type, payload);
    assert.deepEqual(calls, expected, `${type} ${JSON.stringify(payload)}`);
  }
});

test('only the host adds the keys that the sidecar trusts', async () => {
  // The lookup of the job that a round belongs to. For plan `p` it leads to the job `source`,
  // which `v2_bind` then carries. For plan `content` the command goes on without a job and without
  // a capture.
  const binding = round({ action: 'v2_binding_identity', plan_id: 'p' });
  // The text names the job, so a match also shows that the right source was frozen.
  const capture = { _trusted_electron_capture: 'frozen source' };
  const title = { action: 'v2_title', plan_id: 'p' };
  const sku = { action: 'v2_sku', operation: 'preview', plan_id: 'p', rules: 'r' };
  const shared = { action: 'v2_sku_shared', plan_id: 'p', link_id: 'l' };
  // A changed draft is sent only after the link's state has been read. Of the payload, the known
  // fields remain, while `trusted` and the bridge token are gone.
  const changed = { ...shared, operation: 'draft_changed', revision: 1, preparation_revision: 1 };
  const status = { action: 'v2_validation_source_status', job_id: 'j' };
  const prepare = { action: 'v2_prepare_validation_source', sop_job_id: 'j' };
  const bind = { action: 'v2_bind', plan_id: 'p' };
  // `v2_clone` reaches the sidecar as `v2_clone_frozen`, an action that the page may not send
  // itself. The source is that of `target_job_id`, and a key outside these, such as `more`, is
  // dropped.
  const clone = { source_plan_id: 'p', target_parent_record_id: 'r', target_job_id: 'source' };

  const cases: [payload: Payload, ...calls: Call[]][] = [
    [{ action: 'v2_create' }, round({ action: 'v2_create' })],
    [{ action: 'v2_create', job_id: 'source' }, round({ action: 'v2_create', job_id: 'source', ...capture })],
    [prepare, ['prepare source', 'j', prepare]],
    [status, ['source status', 'j']],
    [
      { ...title, operation: 'regenerate' },
      binding,
      round({ ...title, operation: 'regenerate', ...capture }),
    ],
    [{ ...title, operation: 'switch' }, round({ ...title, operation: 'switch' })],
    [sku, binding, round({ ...sku, ...capture, _trusted_electron_sku_preview: 'preview source r' })],
    [{ ...sku, operation: 'get' }, round({ ...sku, operation: 'get' })],
    [bind, binding, round({ ...bind, job_id: 'source', ...capture })],
    [
      { action: 'v2_bind', plan_id: 'content' },
      round({ action: 'v2_binding_identity', plan_id: 'content' }),
      round({ action: 'v2_bind', plan_id: 'content' }),
    ],
    [{ action: 'v2_clone', ...clone, more: 1 }, round({ action: 'v2_clone_frozen', ...clone, ...capture })],
    [{ ...shared, operation: 'discard', _sku_bridge_token: 1 }, round({ ...shared, operation: 'discard' })],
    [
      { ...changed, trusted: 'forged', _sku_bridge_token: 1 },
      round({ ...shared, operation: 'get' }),
      round(changed),
    ],
  ];
  // Added to every payload below. The first key must be replaced or removed, the others must
  // vanish. `_trusted_` alone shows that the beginning of a name is enough.
  const forged = { _trusted_electron_capture: 'forged', _trusted_shared_result: 'forged', _trusted_: 1 };
  // The host's own modules get no exception: their keys of this kind are dropped as well.
  for (const sender of ['page', 'host'] as const) {
    for (const [payload, ...expected] of cases) {
      const { host, calls } = standInHost();
      await send(createRouter(host), sender, 'tasks.multi_link', { ...payload, ...forged });
      assert.deepEqual(calls, expected, JSON.stringify(payload));
    }
  }
});

test('a refused command gets an error text, and the sidecar never gets the command', async () => {
  const noWorkbench = { workbench: async () => undefined };
  const unready = '工作台尚未就绪，请重新启动助手';
  // `constructor` is a name that every plain object inherits, so a careless lookup would take it
  // for a command. The action in a list would read as `v2_image_result` once it is made a string,
  // yet it must be refused as malformed. A string as message must match exactly, a pattern only in
  // part.
  const cases: [
    sender: Sender,
    type: string,
    payload: unknown,
    message: string | RegExp,
    changes?: Partial<Host>,
  ][] = [
    ['page', 'builder.import_folder', { id: 'd', folder: '/' }, 'IPC command denied'],
    ['page', 'builder.ai_video', {}, 'IPC command denied'],
    ['page', 'tasks.multi_link', { action: 'v2_pending_start', task_id: 't' }, 'IPC command denied'],
    ['page', 'constructor', {}, '不支持的命令：constructor'],
    ['host', 'tasks.explode', {}, '不支持的命令：tasks.explode'],
    ['page', 'stores.list', undefined, /这一步没有完成/],
    ['page', 'stores.list', [], /这一步没有完成/],
    ['host', 'stores.list', null, /这一步没有完成/],
    ['page', 'sop.get', { id: JOB.toUpperCase() }, /这一步没有完成/],
    ['page', 'sop.execute', { id: `${JOB}/../x` }, /这一步没有完成/],
    ['page', 'sop.preparation_save', { id: '../x' }, /这一步没有完成/],
    ['host', 'sop.product_classification_recommend', {}, /功能尚未开放$/],
    ['page', 'builder.commit', { id: 5 }, /这一步没有完成/],
    ['page', 'tasks.multi_link', { action: 'v2_create', job_id: 5 }, /这一步没有完成/],
    ['page', 'tasks.multi_link', { action: ['v2_image_result'] }, /这一步没有完成/],
    ['host', 'tasks.multi_link', { action: 'v2_image_result' }, '私有图片回传只允许桌面主进程调用'],
    ['host', 'tasks.multi_link', { action: 'v2_provider_result' }, '私有图片回传只允许桌面主进程调用'],
    [
      'page',
      'tasks.multi_link',
      { action: 'v2_sku_shared', operation: 'shared_commit' },
      '不支持的共享SKU公开操作',
    ],
    ['page', 'tasks.multi_link', { action: 'v2_prepare_validation_source' }, '缺少canonical SOP job_id'],
    ['page', 'builder.commit', { id: 'd' }, unready, noWorkbench],
    ['page', 'tasks.multi_link', { action: 'v2_create', job_id: 'j' }, unready, noWorkbench],
    [
      'page',
      'tasks.multi_link',
      { action: 'v2_prepare_validation_source', job_id: 'j' },
      'SOP工作台尚未就绪，不能准备V2验证来源',
      noWorkbench,
    ],
  ];
  for (const [sender, type, payload, message, changes] of cases) {
    const { host, calls } = standInHost(changes);
    await assert.rejects(send(createRouter(host), sender, type, payload), { message }, `${type} ${message}`);
    // A refusal may be logged, so log entries are left out. Everything else, dialogs included,
    // must not have happened.
    assert.deepEqual(
      calls.filter(([name]) => name !== 'log'),
      [],
    );
  }
  const { host } = standInHost();
  // Here the message itself is malformed. `send` can't produce that, as it wraps everything in an
  // object with a type.
  await assert.rejects(createRouter(host).fromPage('stores.list'), /这一步没有完成/);
});

test('during the installation of an update, the page can start nothing new, but the host can finish its work', async () => {
  // `installing` stays true for the whole test, so only the command and its sender decide what
  // happens.
  const updates = { invoke: async () => 'update state' as never, installing: () => true };
  const router = createRouter(standInHost({ updates }).host);
  assert.equal(await send(router, 'page', 'updates.status', {}), 'update state');
  await assert.rejects(send(router, 'page', 'stores.list', {}), /正在准备安装更新/);
  // The same command that the page was just refused.
  await assert.doesNotReject(send(router, 'host', 'stores.list', {}));
});

test('an error of the workbench reaches the sender unchanged, and is written to the log', async () => {
  const failure = new Error('资料未齐');
  const fail = () => Promise.reject(failure);
  const { host, calls } = standInHost({
    workbench: async () => ({ jobs: { open: fail, publishDraft: fail } }) as unknown as Workbench,
  });
  const router = createRouter(host);
  await assert.rejects(send(router, 'page', 'builder.commit', { id: 'd' }), failure);
  // A failed publication leaves no entry in the log, unlike the failed `sop.get` below.
  assert.deepEqual(calls, []);
  await assert.rejects(send(router, 'page', 'sop.get', { id: JOB }), failure);
  // Making the nested list a string joins it with commas, hence `log,` at the start. The line
  // break after the message shows that more than the message is written, such as the stack.
  assert.match(String(calls), /^log,.*sop\.get Error: 资料未齐\n/);
});

test('a cancelled dialog answers null', async () => {
  const { host, calls } = standInHost({
    desktop: CANCELLED,
  });
  const router = createRouter(host);
  const ids = { plan_id: 'p', link_id: 'l', slot_id: 's' };
  // Each of these commands opens a dialog before it does anything else.
  const cases: [type: string, payload: Payload][] = [
    ['builder.pick_folder', { id: 'd' }],
    ['builder.pick_images', { id: 'd' }],
    ['builder.pick_images', { id: 'd', folder: true }],
    ['tasks.multi_link', { action: 'v2_image_manual_replace', ...ids }],
    ['tasks.multi_link', { action: 'v2_sku_shared', operation: 'sku_claims_import', ...ids }],
    ['sop.import', {}],
    ['sop.sample', {}],
    ['sop.preparation_attach', { id: JOB }],
    ['sop.preparation_sku_claims_import', { id: JOB }],
    ['sop.builder_sku_copy', { action: 'sku_claims_import' }],
  ];
  for (const [type, payload] of cases) assert.equal(await send(router, 'page', type, payload), null);
  // Not even the state of the link is read for the import, because the dialog comes before it.
  assert.deepEqual(calls, []);
});

test('a confirmation record is read only from the chosen file', async t => {
  const folder = await mkdtemp(join(tmpdir(), 'router-'));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, 'record.json');
  // Only the choice of files gets an answer. The file keeps its path, and its content changes
  // between the attempts.
  const { host, calls } = standInHost({
    desktop: { ...CANCELLED, chooseFiles: async () => [file] },
  });
  const shown = { plan_id: 'p', link_id: 'l', revision: 1, preparation_revision: 1 };
  const payload = { action: 'v2_sku_shared', operation: 'sku_claims_import', ...shown };
  const importing = () => send(createRouter(host), 'page', 'tasks.multi_link', payload);

  // The byte order mark in front must not stop the reading: the record is refused as incomplete,
  // not as damaged.
  await writeFile(file, '\ufeff{"claims":["防水"]}');
  await assert.rejects(importing(), /确认记录不完整/);
  // The link was read, but nothing was sent to change it.
  assert.deepEqual(calls, [round({ action: payload.action, plan_id: 'p', link_id: 'l', operation: 'get' })]);
  await writeFile(file, '{');
  await assert.rejects(importing(), /已损坏/);
  // With its quotes this is valid JSON of 100,001 bytes, so only the size can be the reason for
  // the refusal.
  await writeFile(file, JSON.stringify('x'.repeat(99_999)));
  await assert.rejects(importing(), /过大/);
});

test('a request to the page ends with its answer, with its error, or after half an hour', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { host, calls } = standInHost();
  const router = createRouter(host);
  const ask = (token: string) =>
    router.requestUI({ type: 'commander.ui_request', token, action: 'page.open', args: {} });
  const answer = (payload: Payload) => send(router, 'page', 'commander.ui_result', payload);

  const opened = ask('a');
  // The event is posted during the call of `ask`, before anything is awaited. Otherwise the page
  // could not have answered yet.
  assert.match(JSON.stringify(calls), /"token":"a"/);
  assert.deepEqual(await answer({ token: 'a', result: { opened: true } }), { received: true });
  assert.deepEqual(await opened, { opened: true });
  // A token is good for one answer. The second finds no request waiting.
  await assert.rejects(answer({ token: 'a' }), { message: '界面回执已失效' });

  // The expectation is attached before the answer arrives, so the rejection never goes unhandled.
  // The same holds for the timeout below.
  const refused = assert.rejects(ask('b'), { message: '已取消' });
  assert.deepEqual(await answer({ token: 'b', error: '已取消' }), { received: true });
  await refused;

  const forgotten = assert.rejects(ask('c'), { message: '等待人工输入超时' });
  // Moves the mocked clock by 1,800,000 ms at once, without any real waiting.
  t.mock.timers.tick(30 * 60_000);
  await forgotten;
  // The timeout has used up the token too, so a late answer is refused like a repeated one.
  await assert.rejects(answer({ token: 'c' }), { message: '界面回执已失效' });

  // `false` means that no window took the event. The request must then fail at once: the clock
  // stands still here, so waiting for the timeout would never end.
  const { host: closed } = standInHost({ postEvent: () => false });
  const asked = createRouter(closed).requestUI({
    type: 'commander.ui_request',
    token: 'd',
    action: '',
    args: {},
  });
  await assert.rejects(asked, { message: '软件窗口不可用' });
});
