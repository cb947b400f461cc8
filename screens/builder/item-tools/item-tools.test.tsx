/*
 * Renders the price, image, tidy-up and title tools into a real DOM and drives them by typing and
 * clicking. `host` supplies the common properties and collects the patches that a tool sends,
 * while `answer` fixes the reply of the background command. Tests then look at the buttons and at
 * the form that results from the patches. Several render the same tool again with a changed draft,
 * which keeps its state and so shows whether an old preview is still accepted.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import type {
  Draft,
  DraftForm,
  DraftSku,
  SkuImageMatch,
  TidyPreview,
} from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { type FormPatch, patchedForm, type RunAction } from '../draft-editor/index.ts';
import { arePricesApplied } from '../unapplied-price.ts';
import { AutoTidyTool, BuilderPriceTool, BuilderTitleTool } from './index.ts';

/**
 * One root serves all tests, so the page must already hold an element with the id `root`.
 */
const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * Animations are turned off, so that the modals don't pass through transitions while the tests
 * look at them. `act` lets React finish its updates before the next step.
 */
const show = (node: ReactNode) =>
  act(async () => root.render(<ConfigProvider theme={{ token: { motion: false } }}>{node}</ConfigProvider>));
// Rendering nothing unmounts the tool, so its state and open modal don't reach the next test.
afterEach(() => show(null));

const sku = (id: string, price: number | null, image = ''): DraftSku => ({
  ...emptySku(id),
  value1: id,
  price,
  image,
});
/**
 * The revision 3 matters for image matching: the reply in that test carries the same number and
 * therefore counts as current.
 */
const draft = (skus: DraftSku[]): Draft => testDraft({ revision: 3, form: { title: '收纳盒', skus } });

/** The properties of every tool. `form` applies the tool's patches to a form. */
function host(item: Draft) {
  const patches: FormPatch[] = [];
  // Runs the task at once with the given draft, with no handling of errors, so a failing task
  // fails the test.
  const run: RunAction = async <R,>(task: (draft: Draft) => R | Promise<R>): Promise<Awaited<R>> =>
    await task(item);
  return {
    props: { item, editable: true, act: run, apply: (patch: FormPatch) => void patches.push(patch) },
    patches,
    // Applies the patches in the order in which they came. Another `start` shows what they do to a
    // form that has changed since the tool sent them.
    form: (start = item.form) => patches.reduce<DraftForm>(patchedForm, start),
  };
}
/**
 * Each command gets this same reply, whatever its name or arguments, until `answer` is called
 * again.
 */
const answer = (reply: unknown) => Object.assign(window, { listingApp: { invoke: async () => reply } });

function button(label: string): HTMLButtonElement {
  // The whole text must be equal, so “采用1” doesn't find a button with a longer label.
  const found = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label);
  assert.ok(found, label);
  return found;
}
const click = (element: HTMLElement) =>
  act(async () => {
    element.click();
    // The click handlers start asynchronous work that they don't return. The short wait inside
    // `act` lets the reply arrive and be rendered.
    await new Promise(done => setTimeout(done, 5));
  });

test('new prices go to the ticked SKUs by id, and to none when a price has changed since the preview', async () => {
  const item = draft([sku('a', 9.99), sku('b', 0.05), sku('c', 7)]);
  const { props, patches, form } = host(item);
  // `selected` leaves out `c`, whose price must stay 7.
  const tool = (now: Draft) => <BuilderPriceTool {...props} item={now} id="d1" selected={['a', 'b']} />;
  await show(tool(item));
  const amount = document.querySelector('[aria-label="调价幅度"]') as HTMLInputElement;
  assert.ok(arePricesApplied());
  await typeInto(amount, '1.5');
  // Typing alone marks the price as not applied; the mark goes away after the preview is accepted.
  assert.ok(!arePricesApplied());
  await click(button('预览新价'));

  // The same component gets a draft in which `a` costs 12 instead of 9.99. Its preview stays open
  // but may no longer be applied.
  await show(tool(draft([sku('a', 12), sku('b', 0.05), sku('c', 7)])));
  assert.ok(button('应用价格').disabled);
  assert.match(document.body.textContent, /重新预览/);

  // With the old prices back, the same preview is valid again.
  await show(tool(item));
  await click(button('应用价格'));
  assert.equal(patches.length, 1);
  assert.ok(arePricesApplied());
  // A SKU put in front shifts all positions. Had the patch gone by index, the new prices would
  // land on the wrong rows.
  const later = form({ skus: [sku('new', 3), ...(item.form.skus ?? [])] });
  // Adding 1.5 turns 9.99 into 11.49 and 0.05 into 1.55. The new SKU and `c` keep 3 and 7.
  assert.deepEqual(
    later.skus?.map(({ price }) => price),
    [3, 11.49, 1.55, 7],
  );
});

test('there is no preview while a SKU has no price', async () => {
  const { props } = host(draft([sku('a', 9.99), sku('b', null)]));
  await show(<BuilderPriceTool {...props} id="d1" selected={[]} />);
  // No tick means all SKUs, and `b` has no price to start from.
  assert.ok(button('预览新价').disabled);
  // Ticking `a` leaves `b` out of the scope, so its missing price no longer matters.
  await show(<BuilderPriceTool {...props} id="d1" selected={['a']} />);
  assert.ok(!button('预览新价').disabled);
});

test('matched images go only to ticked rows, and to none when the draft has changed', async () => {
  // The category must not be `unused`, or the match button would be disabled.
  const assets = [{ id: 'x', name: 'x.jpg', file: 'x.jpg', sha256: '', category: 'sku' as const }];
  const item = { ...draft([sku('free', 1), sku('taken', 1, 'old'), sku('unmatched', 1)]), assets };
  const row = { reason: '', candidates: [{ id: 'x', name: 'x.jpg' }], suggested: 'x' };
  answer({
    id: 'd1',
    revision: 3,
    rows: [
      { ...row, sku_id: 'free', label: 'free', current: '' },
      { ...row, sku_id: 'taken', label: 'taken', current: 'old' },
      { ...row, sku_id: 'unmatched', label: 'unmatched', current: '', suggested: '' },
    ],
  } satisfies SkuImageMatch);
  const { props, form } = host(item);
  await show(<BuilderPriceTool {...props} id="d1" selected={[]} />);
  await click(button('智能匹配SKU图片'));

  // The reply was made for revision 3, so revision 4 makes it outdated.
  await show(<BuilderPriceTool {...props} item={{ ...item, revision: 4 }} id="d1" selected={[]} />);
  assert.ok(button('应用图片').disabled);

  await show(<BuilderPriceTool {...props} id="d1" selected={[]} />);
  const ticks = [...document.querySelectorAll<HTMLInputElement>('tbody input[type="checkbox"]')];
  // In order: a free SKU starts ticked, one with an image starts unticked but can be ticked, and
  // one without a suggestion can't be ticked.
  assert.deepEqual(
    ticks.map(({ checked, disabled }) => [checked, disabled]),
    [
      [true, false],
      [false, false],
      [false, true],
    ],
  );
  await click(button('应用图片'));
  // `taken` had a suggestion too, but keeps `old` because its row was not ticked.
  assert.deepEqual(
    form().skus?.map(({ image }) => image),
    ['x', 'old', ''],
  );
});

test('a tidy-up can be applied only while the draft is unchanged, and only when it changes something', async () => {
  const reply: TidyPreview = {
    id: 'd1',
    changes: ['标题去掉重复的词'],
    to_check: [],
    conflicts: [],
    attribute_candidates: [],
    patch: { title: '家用收纳盒' },
  };
  const { props, patches } = host(draft([]));
  // A mock stands in for the signature, so the test can change it without touching the draft.
  const signature = mock.fn(() => 'asked');
  const tool = () => <AutoTidyTool {...props} signature={signature} />;
  answer(reply);
  await show(tool());
  await click(button('自动整理'));
  signature.mock.mockImplementation(() => 'changed');
  await show(tool());
  assert.ok(button('应用整理').disabled);
  assert.match(document.body.textContent, /重新整理/);

  // The preview is kept while it is outdated, and becomes usable again once the signature equals
  // the one it was made for.
  signature.mock.mockImplementation(() => 'asked');
  await show(tool());
  await click(button('应用整理'));
  assert.deepEqual(patches, [reply.patch]);

  // Here the signature still matches, so the empty patch alone disables the button.
  answer({ ...reply, patch: {} });
  await click(button('自动整理'));
  assert.ok(button('应用整理').disabled);
});

test('suggested titles are applied with one click and belong to one draft', async () => {
  const item = draft([]);
  const { props, patches } = host(item);
  answer({ id: 'd1', titles: ['标题甲', '标题乙'], recommended: '标题乙', notice: '' });
  await show(<BuilderTitleTool {...props} />);
  await click(button('推荐标题'));
  // Applying a title leaves the suggestions in place, which is why a second one can be applied
  // right after.
  await click(button('采用1'));
  await click(button('采用首选标题'));
  assert.deepEqual(patches, [{ title: '标题甲' }, { title: '标题乙' }]);

  // The reply is still in the state, but it belongs to the first draft and must not show for `d2`.
  await show(<BuilderTitleTool {...props} item={{ ...item, id: 'd2' }} />);
  assert.doesNotMatch(document.body.textContent, /标题甲/);
});
