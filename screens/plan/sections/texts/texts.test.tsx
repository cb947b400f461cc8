/*
 * Drives the section of texts in a DOM that must have an element `root`, against a faked
 * `window.listingApp`. The fake answers each command with the product built from `preparation`,
 * and records in `sent` what the preparation commands carry. A test calls `open` with its texts,
 * works the page through `press` and `field`, and then checks `sent`. The fake doesn't apply what
 * is saved: its answers change only when `preparation` is set.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { adoptedCopy, type CopySkill, type CopySkills } from '../../../../contract/products/listing-texts.ts';
import type { PreparationRecord } from '../../../../contract/products/preparation.ts';
import { emptySku } from '../../../../contract/skus/new-sku.ts';
import { typeInto } from '../../../kit/test-typing.ts';
import { createOpenProduct, type OpenProduct } from '../../open-product/index.ts';
import { CopySection } from './index.tsx';

/**
 * Has exactly 30 characters, the right length. Without the first two, 28 are left and the page
 * asks for 2 more.
 */
const TITLE = '高硼硅玻璃保鲜盒家用密封带盖冰箱收纳盒食品级微波炉饭盒便当盒';
const FACTS = [
  { id: 'f1', field: '材质', value: '高硼硅玻璃', source: '', status: 'confirmed' as const },
  { id: 'f2', field: '耐热', value: '400度', source: '', status: 'confirmed' as const },
];

let preparation: PreparationRecord;
let sent: Record<string, unknown>[];
let product: OpenProduct;
let root: Root;

/** Only the words that the page is about. */
Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: Record<string, unknown>) {
      // Copied, so that a later change of the object can't alter what was recorded.
      if (type.startsWith('sop.preparation')) sent.push(structuredClone(payload));
      const form = { title: '', skus: [emptySku('s1'), emptySku('s2')] };
      return structuredClone({ id: 'p', state: 'editing', revision: 1, form, preparation });
    },
  },
});

/**
 * The source decides whether a text counts as the seller's own: 'manual' does, the default here
 * doesn't.
 */
const adopted = (skill: CopySkill, value: unknown, source = 'system_default') => ({
  ...adoptedCopy(skill, value as never, source),
  created_at: '2026-12-01',
});
/**
 * Each further argument is one option, so a whole list of selling points passed as one argument is
 * a single proposal.
 */
const proposed = (skill: CopySkill, ...options: unknown[]) => ({
  id: `new ${skill}`,
  skill,
  value: options[0],
  options,
  source: 'ai',
  status: 'candidate' as const,
  created_at: '2026-12-02',
});

async function open(copy_skills: object): Promise<void> {
  preparation = { revision: 1, facts: FACTS, copy_skills: copy_skills as CopySkills };
  product = createOpenProduct('p', async () => true);
  // Read before the first render, and after `preparation` is set, because the fake answers with
  // it.
  await product.read();
  await act(async () => root.render(<CopySection product={product} navigate={async () => true} />));
}

function press(label: string): Promise<void> {
  const buttons = [...document.querySelectorAll('button')];
  // Compares whole strings, so '保存' doesn't hit a button such as '保存 2 项修改'. The first match wins.
  const button = buttons.find(one => [one.getAttribute('aria-label'), one.textContent].includes(label));
  assert.ok(button, `no button ${label}`);
  return act(async () => button.click());
}

const field = (label: string) => document.querySelector(`[aria-label="${label}"]`) as HTMLInputElement;

beforeEach(() => {
  sent = [];
  root = createRoot(document.getElementById('root') as HTMLElement);
});
// The next test makes a new root on the same element, so this one has to be gone by then.
afterEach(() => act(async () => root.unmount()));

test('a text is saved when the seller goes on elsewhere, and a title only with its right length', async () => {
  await open({ title: { adopted: adopted('title', TITLE) } });
  await press('编辑 商品描述');
  await act(async () => product.keepInput({ description: '耐热好用' }));
  // Focus leaves the field and another text is opened; by then the description must have been
  // sent.
  await act(async () => (document.activeElement as HTMLElement).blur());
  await press('编辑 平台标题');
  assert.deepEqual([sent[0]?.skill, sent[0]?.value], ['description', '耐热好用']);
  sent = [];
  await typeInto(field('最终平台标题文案'), TITLE.slice(2));
  assert.match(document.body.textContent, /28\/30 · 还差 2 个字/);
  await act(async () => (document.activeElement as HTMLElement).blur());
  // A title of 28 characters isn't sent, but what was typed stays in the field.
  assert.deepEqual([sent, field('最终平台标题文案').value], [[], TITLE.slice(2)]);

  // Two characters in front of the 28 make 30 again.
  const title = `新款${TITLE.slice(2)}`;
  await typeInto(field('最终平台标题文案'), title);
  await press('保存');
  const [{ skill, operation, value } = {}] = sent;
  assert.deepEqual([skill, operation, value], ['title', 'manual', title]);
  assert.deepEqual(product.state().unsaved, {});
});

test('selling points are saved without those that the seller has left out', async () => {
  const points = [
    { text: '耐热', fact_ids: ['f2'], binding_id: 'b' },
    { text: '好看', fact_ids: [] },
  ];
  await open({ selling_points: { adopted: adopted('selling_points', points) } });
  // The point names only the id f2; its field and value come from `FACTS`.
  assert.equal(document.querySelector<HTMLElement>('.copy-points li')?.title, '依据：耐热 400度');
  await press('编辑 核心卖点');
  await act(async () => field('保留卖点 2').click());
  await press('添加卖点');
  await press('保存');
  // Neither the point that was left out nor the added one that stayed empty is sent. The first
  // keeps its `binding_id`.
  assert.deepEqual(sent[0]?.value, [points[0]]);
});

test('the chosen proposals are adopted together, without those for texts that the seller has written', async () => {
  await open({
    title: { adopted: adopted('title', TITLE), candidate: proposed('title', '一', '二', '三') },
    selling_points: {
      adopted: adopted('selling_points', []),
      candidate: proposed('selling_points', [{ text: '耐热', fact_ids: [] }]),
    },
    description: {
      adopted: adopted('description', '我写的', 'manual'),
      candidate: proposed('description', '别的'),
    },
  });
  // The second radio button is the title's option '二'. The selling points are left at their first
  // option.
  await act(async () => document.querySelectorAll<HTMLElement>('[type=radio]')[1]?.click());
  // Three texts have proposals, but the description is the seller's own, which leaves two.
  await press('采用所选的 2 项候选');
  const [{ operation, values } = {}] = sent;
  assert.equal(operation, 'adopt');
  assert.deepEqual(values, { title: '二', selling_points: [{ text: '耐热', fact_ids: [] }] });
});

test('a proposal in whose place the seller keeps the present text is not adopted with the others', async () => {
  const points = (text: string) => [{ text, fact_ids: [] }];
  await open({
    title: { adopted: adopted('title', TITLE), candidate: proposed('title', '一', '二', '三') },
    selling_points: {
      adopted: adopted('selling_points', []),
      candidate: proposed('selling_points', points('耐热')),
    },
    audiences: {
      adopted: adopted('audiences', []),
      candidate: proposed('audiences', [{ description: '学生', status: 'hypothesis' }]),
    },
  });
  // The first button with this label is the title's, so two of three proposals remain.
  await press('保留当前文案');
  await press('采用所选的 2 项候选');
  assert.deepEqual(Object.keys(sent[0]?.values ?? {}), ['selling_points', 'audiences']);
});

test('a SKU that another page has asked for is shown once, and is waited for until it is there', async () => {
  // The form has only s1 and s2, so the request for s3 has to stay stored.
  sessionStorage.setItem('sop.sku.focus:p', 's3');
  await open({});
  assert.equal(sessionStorage.getItem('sop.sku.focus:p'), 's3');
  sessionStorage.setItem('sop.sku.focus:p', 's2');
  Element.prototype.scrollIntoView = () => {};
  // The changed form makes the page look at the request again. This time the SKU is there, and the
  // request is removed.
  await act(async () => product.editForm({ skus: [emptySku('s2')] }));
  assert.equal(sessionStorage.getItem('sop.sku.focus:p'), null);
  assert.equal(document.activeElement?.closest('tr')?.dataset.skuId, 's2');
});
