/*
 * Tests the intake without any rendering, against a small host kept in memory. Each request goes
 * through `window.listingApp.invoke`, which records it and takes the answer from `answers`, where
 * a test puts its exceptions, or else from `usual`. The host remembers created products and their
 * plans, so a test can lose an answer after the work behind it was done. `held` and `until` fix
 * the order in which overlapping requests finish, and `beforeEach` resets the shared records.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import type { PhotoPart, PlanStart } from '../../../../contract/products/plan-start.ts';
import type { TemplateSku } from '../../../../contract/products/template.ts';
import { onWindowEvent } from '../../../kit/window-events.ts';
import { createNewProduct, missingParts, type NewProduct } from './index.ts';

/**
 * A parameter of type `never` lets handlers with differing payload types stand in one record; the
 * caller casts the payload.
 */
type Answer = (payload: never) => unknown;

const SKU = { row: 4, specification: '640', unit: 'ML', quantity: 2, code: 'B-1' } as TemplateSku;
const TEMPLATE = {
  token: 't1',
  valid: true,
  name: '模板里的名称',
  skus: [SKU],
  materials: [],
  issues: [],
  warnings: [],
};
const REFERENCE = {
  token: 'r1',
  valid: true,
  reference: { title: '别家的饭盒', specifications: [{ values: [{ name: '', value: '大号' }] }] },
};

/** The products as their host keeps them, by the request that has created them. */
let created: Record<string, { id: string; plan: boolean }>;
/**
 * Every request in the order sent, including those that fail or never get an answer.
 */
let sent: [type: string, payload: Record<string, unknown>][];
/** Answers that differ from the usual ones. */
let answers: Record<string, Answer>;
/**
 * What the seller answers to each question; false unless a test changes it.
 */
let agreed: boolean;
/** What the seller was asked. */
let questions: unknown[];
let visited: string[];
const toasts: unknown[] = [];
for (const kind of ['success', 'warning'] as const)
  mock.method(message, kind, (text: unknown) => void toasts.push(text));

/**
 * Not reset between tests, so no two of them get the same product id.
 */
let products = 0;
/**
 * Whether a product has its plan shows only in `preparation`, which holds either an
 * `operation_plan` or an `image_draft`.
 */
const viewOf = (id: string, plan: boolean) => ({
  id,
  builder_id: `draft-${id}`,
  state: 'editing',
  revision: 1,
  form: { skus: [] },
  preparation: { revision: 1, name: '保鲜盒', operation_plan: plan ? { proposed: {} } : { image_draft: {} } },
});
const usual: Record<string, Answer> = {
  'agent.records': ({ action }: { action: string }) =>
    action === 'stop' ? { stopped: false } : { epoch: 'e1' },
  'sop.get': ({ id }: { id: string }) =>
    viewOf(id, Object.values(created).find(product => product.id === id)?.plan ?? false),
  'sop.product_template_preview': () => TEMPLATE,
  'sop.plan_start': ({ request_id }: PlanStart) => {
    // The same request id gets the same product however often it is sent, and the counter moves
    // only for a new one. The tests of lost answers rest on this.
    created[request_id] ??= { id: `p${++products}`, plan: false };
    return viewOf(created[request_id].id, false);
  },
  'sop.preparation_plan_generate': ({ id }: { id: string }) => {
    // The plan is noted before the answer is returned, so a later 'sop.get' reports it even if
    // that answer is lost.
    for (const product of Object.values(created)) if (product.id === id) product.plan = true;
    return viewOf(id, true);
  },
};
Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: Record<string, unknown>) {
      // Payload and answer are both copied, so neither side sees later changes to the other's
      // objects, and a value that can't be cloned fails here.
      const copy = structuredClone(payload);
      sent.push([type, copy]);
      return structuredClone(await (answers[type] ?? usual[type])?.(copy as never));
    },
  },
});

beforeEach(() => {
  created = {};
  sent = [];
  answers = {};
  agreed = false;
  questions = [];
  visited = [];
  // The mocks hold on to this very array, so it is emptied rather than replaced.
  toasts.length = 0;
  localStorage.clear();
});

const navigate = async (page: string) => {
  visited.push(page);
  return true;
};
const times = (type: string) => sent.filter(([known]) => known === type).length;
const payloadOf = (type: string) => sent.findLast(([known]) => known === type)?.[1];
const failing = (reason: string) => () => {
  throw new Error(reason);
};

/** An answer that comes when the test wants it. */
function held(type: string) {
  const { promise, resolve } = Promise.withResolvers<void>();
  answers[type] = async payload => {
    // The exception removes itself as soon as it is used: only the next request of this type
    // waits, and later ones are answered as usual.
    delete answers[type];
    // The usual handler runs after the release, so its effects on the host are held back too.
    await promise;
    return usual[type]?.(payload);
  };
  return resolve;
}

async function until(condition: () => boolean): Promise<void> {
  // Each turn lets timers and pending promises run. After 1000 turns the test fails with the
  // condition's source as its message.
  for (let turn = 0; !condition(); turn++) {
    assert.ok(turn < 1000, String(condition));
    await new Promise(resolve => setTimeout(resolve));
  }
}

function workbook(name = '保鲜盒.xlsx', size = 1): File {
  // The file reports the given size while holding a single byte, so limits can be tested without
  // large files.
  return Object.defineProperty(new window.File(['x'], name), 'size', { value: size });
}

async function opened(intake = {}): Promise<NewProduct> {
  const product = createNewProduct(async ({ content }) => {
    questions.push(content);
    return agreed;
  });
  await product.open(intake);
  return product;
}

async function filled(): Promise<NewProduct> {
  const intake = await opened();
  await intake.bring([workbook()]);
  return intake;
}

test('no late answer replaces a name that the seller has typed', async () => {
  // 'p0' is the product selected elsewhere; 'sop.get' names it 保鲜盒, which the dialog takes over.
  localStorage.setItem('sop.selected', 'p0');
  const intake = await opened();
  assert.equal(intake.state().name, '保鲜盒');
  await intake.bring([workbook()]);
  assert.equal(intake.state().name, '模板里的名称');
  // A template without a name also takes away the name that came from the template before it.
  answers['sop.product_template_preview'] = () => ({ ...TEMPLATE, name: '' });
  await intake.bring([workbook()]);
  assert.deepEqual(missingParts(intake.state()), ['商品名称']);

  // With both answers held back, the name is typed before either arrives, and each then arrives
  // with a name of its own.
  const selected = held('sop.get');
  const template = held('sop.product_template_preview');
  const other = createNewProduct(async () => true);
  const opening = other.open({ content: '密封耐热' });
  other.enter({ name: '我的保鲜盒' });
  selected();
  await opening;
  const upload = other.bring([workbook()]);
  template();
  await upload;
  const { name, materials, skus } = other.state();
  assert.deepEqual([name, materials], ['我的保鲜盒', '密封耐热']);
  // The template's unit belongs to the size.
  const [sku] = skus;
  assert.deepEqual(
    [sku?.value, sku?.label, sku?.source_quantity, sku?.source_unit],
    ['row-4', '640 ML / 2装', 2, ''],
  );
});

test('a file that is no usable template is refused, and all else stays as it was entered', async () => {
  // The limit itself is allowed: one byte more is refused, while the file of exactly this size is
  // read, its upper-case ending notwithstanding.
  const MOST = 10 * 1024 * 1024;
  const intake = await opened();
  intake.enter({ name: '保鲜盒', materials: '耐热' });
  for (const [file, refusal] of [
    [workbook('价格.xls'), /不是 \.xlsx 文件/],
    [workbook('大.xlsx', MOST + 1), /超过 10 MB/],
  ] as const) {
    await intake.bring([file]);
    assert.match(intake.state().failures.template, refusal);
  }
  // Both files were refused by name or size, before any request was made.
  assert.equal(times('sop.product_template_preview'), 0);
  answers['sop.product_template_preview'] = () => ({ ...TEMPLATE, valid: false });
  await intake.bring([workbook('大.XLSX', MOST)]);
  assert.deepEqual(missingParts(intake.state()), ['改好的资料模板']);
  // With a template still to be corrected, creating ends without a request.
  await intake.create(navigate);
  assert.equal(times('sop.plan_start'), 0);
  const { name, materials, skus, failures } = intake.state();
  assert.deepEqual([name, materials, skus, failures.template], ['保鲜盒', '耐热', [], '']);
});

test('a filled template stays when the seller brings what can be no template', async () => {
  const intake = await filled();
  const { template } = intake.state();
  // The first two are not taken for templates at all and leave no refusal there. The last is the
  // lock file that Office keeps beside an open workbook, so the message names the workbook itself.
  const cases: [name: string, chosenAs: 'photos' | undefined, refusal: RegExp][] = [
    ['视频.mp4', undefined, /^$/],
    ['质检报告.pdf', 'photos', /^$/],
    ['介绍.docx', undefined, /“介绍.docx”不是商品资料模板/],
    ['~$保鲜盒.xlsx', undefined, /请选择“保鲜盒.xlsx”/],
  ];
  for (const [name, chosenAs, refusal] of cases) {
    await intake.bring([workbook(name)], chosenAs);
    assert.match(intake.state().failures.template, refusal);
    // Strict equality on objects: the template was neither replaced nor read again.
    assert.equal(intake.state().template, template);
  }
});

test('a template and photos that come together are recognised together, and never with two templates', async () => {
  // The content serves as its own hash, so differing photos stay distinct.
  answers['sop.product_photo'] = ({ data }: PhotoPart) => ({
    sha256: data,
    dimensions: {},
    preview: '',
    path: '',
  });
  answers['sop.preparation_intake_recognize'] = () => ({ images: [], failed: false });
  const template = held('sop.product_template_preview');
  const intake = await opened();
  // One byte per character: a text encoder would turn \x89 into two bytes and spoil the PNG
  // signature.
  const png = Uint8Array.from('\x89PNG\r\n\x1a\n 12345', character => character.charCodeAt(0));
  // The lock file beside its workbook doesn't count as a second template.
  const bringing = intake.bring([workbook('~$保鲜盒.xlsx'), new window.File([png], '640.png'), workbook()]);
  // Once the photo has been sent, the template is all that is outstanding, so the next check shows
  // that recognition waits for it.
  await until(() => intake.photos.state().photos[0]?.handed !== null && times('sop.product_photo') === 1);
  assert.equal(times('sop.preparation_intake_recognize'), 0);
  template();
  await bringing;
  await until(() => intake.photos.state().receipt !== null);
  assert.equal(times('sop.preparation_intake_recognize'), 1);
  const { skus } = payloadOf('sop.preparation_intake_recognize') as { skus: unknown[] };
  // The one SKU of the template was sent along, so its answer was in before the photos were
  // recognised.
  assert.equal(skus.length, 1);

  // The template needn't be chosen again when its answer is lost.
  answers['sop.product_template_preview'] = failing('服务退出(3)');
  await intake.bring([workbook('新.xlsx')]);
  delete answers['sop.product_template_preview'];
  // The file is kept as `unread`, and bringing it once more is enough to try again.
  const { template: lost, unread } = intake.state();
  assert.deepEqual([lost, unread?.name], [null, '新.xlsx']);
  await intake.bring([unread as File]);
  // The template was read again, but the photos weren't recognised a second time.
  assert.deepEqual([missingParts(intake.state()), times('sop.preparation_intake_recognize')], [[], 1]);

  // Neither of the two is read, so the count stays at 3: the held answer, the failed one and the
  // repeat. The template from before is gone as well.
  await intake.bring([workbook('旧.xlsx'), workbook('新.xlsx')]);
  assert.match(intake.state().failures.template, /“旧.xlsx”、“新.xlsx”都没有读取/);
  assert.deepEqual(
    [missingParts(intake.state()), times('sop.product_template_preview')],
    [['填好的资料模板或参考商品'], 3],
  );
});

test('a product is created with its plan, also when the assistant remembers nothing', async t => {
  const changes: unknown[] = [];
  // Each change notes how many plans had been requested by then: [0, 1] means one event before the
  // generation and one after its request.
  t.after(onWindowEvent('plan-list-changed', () => changes.push(times('sop.preparation_plan_generate'))));
  answers['agent.records'] = failing('没有记录');
  const intake = await filled();
  await intake.create(navigate);
  assert.deepEqual([intake.state().open, visited, changes], [false, ['plan-basic'], [0, 1]]);
  assert.equal(localStorage.getItem('sop.selected'), `p${products}`);
  const { name, template_token, image_plan_start, attachments } = payloadOf('sop.plan_start') ?? {};
  assert.deepEqual(
    [name, template_token, image_plan_start, attachments],
    ['模板里的名称', 't1', 'system_default', []],
  );
});

test('what has worked is never done again', async () => {
  const intake = await filled();
  const isCreated = () => Object.keys(created).length === 1;
  // The host creates the product and then the answer is lost, so the intake can't tell whether it
  // exists.
  answers['sop.plan_start'] = payload => {
    usual['sop.plan_start']?.(payload);
    throw new Error('服务退出(3)');
  };
  await intake.create(navigate);
  assert.deepEqual([intake.state().inDoubt, isCreated()], [true, true]);
  await intake.close();
  assert.match(String(questions), /可能已经有这个商品/);
  delete answers['sop.plan_start'];

  // Creating again settles the doubt under the same request id, and now the generation fails
  // without leaving a plan. The dialog stays open and can be used again.
  answers['sop.preparation_plan_generate'] = failing('AI正在处理其他请求');
  await intake.create(navigate);
  assert.deepEqual([intake.state().open, intake.state().busy, visited], [true, null, []]);
  // This time only the answer is lost.
  answers['sop.preparation_plan_generate'] = payload => {
    usual['sop.preparation_plan_generate']?.(payload);
    throw new Error('服务退出(3)');
  };
  await intake.create(navigate);
  // Three attempts sent only two starts: the third already knew its product. The plan exists
  // although its answer was lost, so the seller still gets to its page.
  assert.deepEqual([times('sop.plan_start'), isCreated(), visited], [2, true, ['plan-basic']]);
});

test('the dialog closes without a question only when nothing is lost, and a plan is generated all the same', async () => {
  const intake = await filled();
  await intake.close();
  // The seller doesn't agree, so the dialog stays open.
  assert.deepEqual([questions.length, intake.state().open], [1, true]);

  const answer = held('sop.preparation_plan_generate');
  const creation = intake.create(navigate);
  await until(() => times('sop.preparation_plan_generate') === 1);
  // An opening while a plan is being generated leaves the current product in place.
  await intake.open({ name: '另一个' });
  assert.notEqual(intake.state().name, '另一个');
  await intake.close();
  // No second question: the generation goes on without the dialog.
  assert.deepEqual([questions.length, intake.state().open], [1, false]);
  answer();
  await creation;
  // With the dialog closed, the finished plan is announced by a toast, and the seller isn't taken
  // to another page.
  assert.deepEqual([visited, toasts], [[], ['“保鲜盒”的商品方案已生成']]);
});

test('a seller without a template begins a listing, once they agree to lose what they have brought', async () => {
  const intake = await filled();
  // The first attempt is declined and changes nothing; the second is agreed to, closes the dialog
  // and leads to the builder.
  await intake.goWithoutTemplate(navigate);
  assert.deepEqual([intake.state().open, visited], [true, []]);
  agreed = true;
  await intake.goWithoutTemplate(navigate);
  assert.deepEqual([intake.state().open, visited], [false, ['builder']]);
});

test('a file that comes while the dialog closes does not keep the next product out', async () => {
  const product = await opened();
  // Nothing has been entered, so this closes without a question, and the file arrives afterwards.
  await product.close();
  await product.bring([workbook()]);
  await product.open();
  assert.equal(product.state().open, true);
});

test('a seller need not wait for a model that neither answers nor stops', async () => {
  const intake = await filled();
  // This promise never settles, so the creation isn't awaited below.
  answers['sop.preparation_plan_generate'] = () => new Promise(() => {});
  void intake.create(navigate);
  await until(() => intake.state().product?.state().work !== null && intake.state().busy === 'generating');
  const { product } = intake.state();
  await product?.stopWork();
  // The host answers a stop with `stopped: false`, which leaves the work marked as refused.
  assert.equal(product?.state().work?.stop, 'refused');
  await intake.leaveGeneration(navigate);
  // Leaving doesn't need the generation to end: the product can be edited and its page is shown.
  assert.deepEqual([intake.state().open, product?.state().editable, visited], [false, true, ['plan-basic']]);
});

test('another product can stand in for a template', async () => {
  const intake = await opened({ name: '饭盒' });
  answers['sop.product_reference_preview'] = () => REFERENCE;
  intake.enter({ link: 'https://mobile.yangkeduo.com/goods.html?goods_id=1' });
  // A link that hasn't been read yet counts as a missing part of its own.
  assert.deepEqual(missingParts(intake.state()), ['读取参考商品']);
  await intake.readReference();
  const [sku] = intake.state().skus;
  // The specification has no name, so the label falls back to 规格 in front of the value.
  assert.deepEqual(
    [sku?.label, sku?.source_origin, sku?.title_context],
    ['规格:大号', 'reference', '别家的饭盒'],
  );
  await intake.create(navigate);
  const { template_token, reference_token } = payloadOf('sop.plan_start') ?? {};
  assert.deepEqual([template_token, reference_token], [undefined, 'r1']);
});

test('a page that nobody wants any more holds up neither the product nor the next page', async () => {
  const intake = await filled();
  // Each page's answer is kept under its link, so the test decides when and how it ends.
  const pages: Record<string, PromiseWithResolvers<unknown>> = {};
  answers['sop.product_reference_preview'] = ({ url }: { url: string }) => {
    pages[url] = Promise.withResolvers();
    return pages[url].promise;
  };
  intake.enter({ link: 'a' });
  const first = intake.readReference();
  await until(() => 'a' in pages);
  intake.enter({ link: 'b' });
  const second = intake.readReference();
  // The first page arrives after the link has changed to 'b', so it must neither become the
  // reference nor end the reading.
  pages.a?.resolve(REFERENCE);
  await until(() => 'b' in pages);
  assert.deepEqual([intake.state().reference, intake.state().isReading], [null, true]);

  // Without a link the second page is no longer wanted, and the product is created while that page
  // is still being read.
  intake.enter({ link: '' });
  await intake.create(navigate);
  assert.deepEqual([payloadOf('sop.plan_start')?.reference_token, visited], [undefined, ['plan-basic']]);
  await intake.open();
  // The failure arrives in the next sitting, which must not show it as its own.
  pages.b?.reject(new Error('商品窗口已关闭，读取已停止'));
  await Promise.all([first, second]);
  assert.equal(intake.state().failures.reference, '');
});
