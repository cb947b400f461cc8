/*
 * Runs the open brief against the real maker of instructions, which works in a test folder. The
 * bridge to the host, the clipboard, the product and the file dialogs are replaced. Calls pass
 * through a substitute `invoke`, which can refuse an action, hold back the answer to a save, or
 * carry an action out and lose its answer. The tests steer this through shared variables, which
 * are set back before each test, and then look at the state of the brief.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import type { ImagePromptAction } from '../../contract/images/image-prompt-form.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { create } from '../../images/designer-briefs/sop-image-prompt/index.ts';
import { testRoot } from '../../sidecar/test-process.ts';
import { writeTestPhotos } from '../../workbench/preparation/files/test-photos.ts';
import { createOpenBrief } from './open-brief.ts';

/** Actions that are carried out without an answer. */
let lost: string[];
/** Why actions fail. */
let failing: string;
/** Called when a save was carried out. It is answered after that. */
let whenSaved: (() => Promise<void>) | undefined;
let questions: string[];
/**
 * What the seller answers to the questions. It starts as false, so a test has to agree explicitly
 * before edits are dropped.
 */
let agrees: boolean;
let clipboard: string;
/** What another program has added to the clipboard. */
let disturbed: string;
let root: string;
let product: JobView;
let chosen: string[];
/** Where the seller wants the document. */
let target: string | null;

const ID = 'a'.repeat(64);

beforeEach(() => {
  [lost, failing, questions, agrees, chosen] = [[], '', [], false, []];
  [clipboard, disturbed, whenSaved, target] = ['', '', undefined, null];
  // The subject opened last is remembered between briefs. Left over from another test, it would
  // open a product where the seller's own draft is expected.
  localStorage.clear();
  root = testRoot();
  product = {
    id: ID,
    state: 'editing',
    revision: 1,
    assets: [],
    form: { title: '玻璃保鲜盒', skus: [] },
    preparation: { revision: 1, name: '玻璃保鲜盒', facts: [], attachments: [] },
  } as unknown as JobView;
  const instructions = create({
    root,
    resources: join(import.meta.dirname, '../../resources'),
    jobFolder: id => join(root, id),
    readProduct: async () => structuredClone(product),
    chooseFiles: async () => chosen,
    chooseSaveTarget: async () => target,
  });
  // Payloads and answers are copied, so neither side can see a change that the other makes to its
  // objects later.
  const invoke = async (type: string, payload: ImagePromptAction) => {
    if (type === 'sop.get') return structuredClone(product);
    if (failing) throw new Error(failing);
    const answer = await instructions.answer(structuredClone(payload));
    if (payload.action === 'draft') await whenSaved?.();
    // By now the action has been carried out; only its answer gets lost. The entry is used up, so
    // the same action is answered when it is repeated.
    const index = lost.indexOf(payload.action);
    if (index < 0) return structuredClone(answer);
    lost.splice(index, 1);
    throw new Error(`${SIDECAR_ENDED}(1)`);
  };
  Object.assign(window, { listingApp: { invoke } });
  Object.defineProperty(navigator, 'clipboard', {
    configurable: true,
    value: {
      writeText: async (text: string) => {
        // Gives line ends back as a carriage return and a line feed. `copy` has to undo this
        // before it compares, or an instruction of several lines would never match.
        clipboard = text.replaceAll('\n', '\r\n');
      },
      readText: async () => clipboard + disturbed,
    },
  });
});

function newBrief() {
  return createOpenBrief(async ({ title }) => {
    questions.push(title);
    return agrees;
  });
}

test('a draft of photos becomes a folder, also when the answers to its saves are lost', async () => {
  const [front = '', side = ''] = await writeTestPhotos(root, ['正面.png', '侧面.png']);
  chosen = [front];
  const brief = newBrief();
  await brief.choose('all');
  brief.changeLocal({ name: '饭盒 ', sku_text: '640ml｜饭盒1个\n' });
  // `attach` saves the edits first. When that answer is lost, the brief loads the draft, finds a
  // newer revision and saves again with it. The stored name comes back without its blank.
  lost = ['draft'];
  await brief.attach();
  assert.equal(brief.state().draft?.preparation.attachments.length, 1);
  assert.deepEqual(brief.state().local, { name: '饭盒', sku_text: '640ml｜饭盒1个' });

  // More files were added, but the page doesn't know.
  chosen = [side];
  lost = ['local_attach'];
  await brief.attach();
  brief.changeLocal({ name: '蓝色饭盒' });
  await brief.save();
  assert.deepEqual(
    [brief.state().outcome?.kind, brief.state().draft?.preparation.attachments.length],
    ['success', 2],
  );

  // Neither the save nor the look at what it has stored was answered. Then the seller types on.
  lost = ['preview', 'local_load'];
  brief.changeLocal({ name: '玻璃饭盒' });
  assert.equal(await brief.preview(), false);
  brief.changeLocal({ name: '带提手玻璃饭盒' });
  // This time the look at the stored draft is answered. The brief learns the newer revision from
  // it and sends the name that was typed last.
  assert.equal(await brief.preview(), true);
  await brief.exportFolder();
  const [folder = ''] = brief.state().outcome?.paths ?? [];
  assert.ok(readdirSync(folder).includes('素材'));

  agrees = true;
  await brief.startDraft();
  assert.deepEqual([brief.state().local.name, brief.state().draft?.preparation.attachments], ['', []]);
});

test('what describes the product goes with the seller from one kind of images to the next', async () => {
  const brief = newBrief();
  await brief.select(ID);
  await brief.choose('main');
  brief.change({ usage: '带饭', color: '标题蓝色' });
  await brief.back();
  await brief.choose('sku');
  // The main images' `color` becomes the `sku_color` of a first SKU brief, while `usage` is shared
  // by both kinds.
  assert.deepEqual([brief.state().brief?.usage, brief.state().brief?.sku_color], ['带饭', '标题蓝色']);
  await brief.choose('main');
  assert.equal(brief.state().brief?.color, '标题蓝色');
  // The next visit begins with the same product.
  assert.equal(newBrief().state().subject, ID);
});

test('a brief follows the product, except in what the seller has typed', async () => {
  const say = (name: string, text: string) => {
    const { preparation } = product;
    product = {
      ...product,
      preparation: { ...preparation, name, operation_plan: { proposed: { selling_points: [{ text }] } } },
    } as unknown as JobView;
  };
  const shown = async () => {
    const brief = newBrief();
    await brief.select(ID);
    await brief.choose('main');
    const { name, benefits } = brief.state().brief ?? {};
    return { brief, told: [name, benefits] };
  };
  say('保鲜盒', '能进烤箱');
  const { brief } = await shown();
  await brief.preview();
  say('玻璃保鲜盒', '不能进烤箱');
  const later = await shown();
  // Name and benefits were still as filled in when the first instruction was made, so both follow
  // the product. Once the benefits are typed by hand, only the name does.
  assert.deepEqual(later.told, ['玻璃保鲜盒', '不能进烤箱']);
  later.brief.change({ benefits: '自己写的' });
  await later.brief.save();
  say('保鲜盒套装', '冷藏');
  assert.deepEqual((await shown()).told, ['保鲜盒套装', '自己写的']);
});

test('an instruction is handed over only as the seller sees it', async () => {
  const brief = newBrief();
  await brief.select(ID);
  await brief.choose('main');
  await brief.preview();
  await brief.copy();
  assert.match(brief.state().outcome?.text ?? '', /^已复制并回读核对 \d+ 字符/);
  disturbed = '别的内容';
  await brief.copy();
  assert.equal(brief.state().outcome?.kind, 'error');
  await brief.exportDocument();
  // Without a target the dialog counts as cancelled, which is no failure. The error of the copy
  // before is gone as well, because each action clears the last outcome.
  assert.equal(brief.state().outcome, null);
  target = join(root, '指令.docx');
  await brief.exportDocument();
  assert.equal(brief.state().outcome?.paths?.[0], target);

  brief.change({ style: '场景展示' });
  assert.equal(brief.state().preview, null);
  await brief.preview();
  // Somebody else has changed the product since.
  const sku = { id: 's', code: 'S', value1: '大号', value2: '', price: 9, stock: 1, image: '' };
  product = { ...product, revision: 2, form: { title: '玻璃保鲜盒', skus: [sku] } };
  await brief.exportFolder();
  assert.deepEqual([brief.state().outcome?.kind, brief.state().preview], ['error', null]);
});

test('leaving saves, and asks before it drops what could not be saved', async () => {
  const brief = newBrief();
  await brief.select(ID);
  await brief.choose('main');
  assert.equal(brief.hasUnsavedEdits(), false);
  brief.change({ usage: '带饭' });
  // Leaving twice at once must let both callers go, and without a question: the list checked at
  // the end holds only the two asked after saving fails.
  assert.deepEqual(await Promise.all([brief.leave(), brief.leave()]), [true, true]);

  failing = '磁盘已满';
  brief.change({ usage: '冷藏' });
  await brief.back();
  assert.deepEqual([brief.state().mode, brief.state().brief?.usage], ['main', '冷藏']);
  agrees = true;
  assert.equal(await brief.leave(), true);
  assert.deepEqual(questions, ['离开并放弃修改？', '离开并放弃修改？']);
  // Dropping the edits returns to what was stored last, the text saved by the first leave.
  assert.deepEqual([brief.hasUnsavedEdits(), brief.state().brief?.usage], [false, '带饭']);
});

test('a save that is answered late changes nothing in what was opened since', async () => {
  const brief = newBrief();
  await brief.choose('main');
  brief.changeLocal({ name: '饭盒' });
  let opened = brief.state();
  whenSaved = async () => {
    await brief.choose('detail');
    opened = brief.state();
  };
  await brief.save();
  assert.equal(opened.brief?.entry_mode, 'detail');
  // Compares the object itself. Even clearing `work` or setting an outcome after the late answer
  // would have made another state.
  assert.equal(brief.state(), opened);
});
