/*
 * Tests the SKU table through the DOM, as a seller uses it: fields are found by their labels,
 * typed into and left, and the resulting form is compared. Each test gets a new React root, and
 * show renders the table into it with a small host that keeps the form. The host hands its state
 * out through the shared variables form and change, so a test must call show before it reads
 * either, and must await each step to see its result.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { DraftAsset, DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { type ChangeForm, patchedForm } from '../draft-editor/index.ts';
import { SkuTableEditor } from './editor.tsx';
import type { SkuTableItem } from './item.ts';

/**
 * Every call gets this answer, whatever is asked. The first name is for spec one, the second for
 * spec two.
 */
const invoke = async () => ({ names: ['颜色', '尺码'], source: '' });
Object.assign(window, { listingApp: { invoke } });

const ASSETS = ['a', 'b'].map(id => ({
  id,
  name: id,
  category: 'sku',
  file: id,
  sha256: '',
})) as DraftAsset[];
/**
 * Complete by default, so a row has an issue only where a test asks for one. The id doubles as
 * value2, which keeps SKUs apart when they share value1.
 */
const sku = (id: string, value1: string, values: Partial<DraftSku> = {}): DraftSku => ({
  ...emptySku(id),
  value1,
  value2: id,
  price: 59.9,
  image: 'a',
  ...values,
});

let root: Root;
let form: DraftForm;
let change: ChangeForm;

/** Shows the table in a component that keeps the form, as the pages do. */
async function show(
  skus: DraftSku[],
  props: {
    selected?: string[];
    preparation?: SkuTableItem['preparation'];
    /**
     * Left out, both specs are named. An empty object leaves both names undefined, as in a draft
     * that has none yet.
     */
    names?: Pick<DraftForm, 'spec1' | 'spec2'>;
    isPlan?: boolean;
  } = {},
) {
  // Each call of show makes a new component type, so React drops the state of the last one and
  // starts from the given SKUs.
  function Host() {
    const [now, setNow] = useState<DraftForm>({ ...(props.names ?? { spec1: '颜色', spec2: '尺码' }), skus });
    form = now;
    // The patch is applied to the latest state, not to the form of this render, so several patches
    // in one step build on each other.
    change = patch => setNow(form => patchedForm(form, patch));
    const item = { ...testDraft({ assets: ASSETS, form }), preparation: props.preparation };
    return (
      <ConfigProvider theme={{ token: { motion: false } }}>
        <SkuTableEditor
          item={item}
          form={form}
          editable
          change={change}
          selected={props.selected ?? []}
          onSelectedChange={() => {}}
          pickImages={() => {}}
          tools="open"
          planned={props.isPlan ? { photoOf: () => null, textsOnly: false } : undefined}
        />
      </ConfigProvider>
    );
  }
  await act(async () => root.render(<Host />));
}

const field = (label: string) => document.querySelector(`[aria-label="${label}"]`) as HTMLInputElement;
/**
 * The order on the screen, which can differ from that in the form.
 */
const order = () => [...document.querySelectorAll('tbody tr')].map(row => (row as HTMLElement).dataset.skuId);
const values = (key: keyof DraftSku) => form.skus?.map(sku => sku[key]);
const press = (label: string) =>
  act(async () => {
    const buttons = [...document.querySelectorAll('button')];
    buttons.find(button => button.textContent === label)?.click();
  });

/**
 * Leaves the text uncommitted in a table cell. Focusing another field blurs this one, so a second
 * call commits what the first has typed.
 */
async function type(label: string, text: string): Promise<void> {
  await act(async () => field(label).focus());
  await typeInto(field(label), text);
}

const leave = () => act(async () => (document.activeElement as HTMLElement).blur());

beforeEach(() => {
  root = createRoot(document.getElementById('root') as HTMLElement);
});
afterEach(() => act(async () => root.unmount()));

test('a shared cell changes the rows that shared it when the seller entered it', async () => {
  await show([sku('1', '红'), sku('2', '红'), sku('3', '蓝')]);
  // SKUs 1 and 2 share this cell, which is labelled with the id of the first. Nothing is committed
  // yet.
  await type('规格一-1', '绿');
  // Meanwhile another row gets the same value.
  await act(async () => change(({ skus = [] }) => ({ skus: [...skus, sku('4', '红')] })));
  await leave();
  // SKU 4 came after the cell was entered, so it keeps its value although it was the same as
  // theirs.
  assert.deepEqual(values('value1'), ['绿', '绿', '蓝', '红']);
});

test('a text that is no price, stock or spec value stays to be corrected, and the draft as it was', async t => {
  const error = t.mock.method(message, 'error', () => {});
  await show([sku('1', '红')]);
  const before = form;
  // A comma that doesn't group thousands, a price of zero, a stock that isn't whole, a spec value
  // of 31 characters, and one with an emoji.
  const refused = [
    ['价格-1', '1,29'],
    ['价格-1', '0'],
    ['库存-1', '1.5'],
    ['规格二-1', '长'.repeat(31)],
    ['规格二-1', '红😀'],
  ] as const;
  for (const [label, text] of refused) {
    await type(label, text);
    await leave();
    // The form is unchanged, the refused text is still in its field, and the field's title gives a
    // reason.
    assert.deepEqual([form, field(label).value], [before, text]);
    assert.ok(field(label).title.length > 0);
  }
  assert.equal(error.mock.callCount(), refused.length);
  // Without a stock, there is nothing to correct.
  await type('库存-1', '');
  await leave();
  assert.equal(field('库存-1').value, '5000');

  // A tab or a second line means several cells, which one field can't take. A single cell copied
  // with its closing line break is let through.
  for (const [label, text, isRefused] of [
    ['价格-1', '红\t19.9', true],
    ['价格-1', '19.9\r\n', false],
    ['批量价格', '29\r\n39\r\n', true],
  ] as const) {
    const paste = new window.Event('paste', { bubbles: true, cancelable: true });
    Object.assign(paste, { clipboardData: { getData: () => text } });
    await act(async () => field(label).dispatchEvent(paste));
    assert.equal(paste.defaultPrevented, isRefused, text);
  }

  await type('价格-1', '');
  await leave();
  // An emptied price is no refusal: it is stored as null.
  assert.deepEqual(values('price'), [null]);
  await type('价格-1', '￥1,299.00');
  await type('库存-1', '１００件');
  await leave();
  // Currency sign, grouping comma, full-width digits and unit are all stripped from what the
  // fields show.
  assert.deepEqual([field('价格-1').value, field('库存-1').value], ['1299.00', '100']);
});

test('rows with issues come first, and then stay where they are', async () => {
  await show([sku('1', '红'), sku('2', '蓝'), sku('3', '绿', { price: null })]);
  assert.deepEqual(order(), ['3', '1', '2']);
  await type('价格-3', '9.9');
  await type('价格-2', '');
  await press('添加规格');
  // The new SKU has a random id, so it is read from the table, where it comes last.
  const added = order()[3];
  assert.equal(document.activeElement?.getAttribute('aria-label'), `规格一-${added}`);
  await leave();
  // SKU 3 has its price now and SKU 2 has lost its own, yet no row moves.
  assert.deepEqual(order(), ['3', '1', '2', added]);
  // A link or a folder brings other SKUs.
  await act(async () => change({ skus: [sku('5', '红'), sku('6', '蓝', { price: null })] }));
  // None of the former SKUs is left, so the rows are sorted afresh and the one without a price
  // leads.
  assert.deepEqual(order(), ['6', '5']);
});

test('who begins with the button for a new row gets the empty one of a new listing first', async () => {
  await show([emptySku('1')]);
  const label = () => document.activeElement?.getAttribute('aria-label');
  await press('添加规格');
  assert.deepEqual([order().length, label()], [1, '规格一-1']);
  await press('添加规格');
  assert.deepEqual([order().length, label()], [2, `规格一-${order()[1]}`]);
});

test('a row keeps its number when it moves to the top, and says which field is wrong', async () => {
  await show([sku('1', '红'), sku('2', '蓝'), sku('3', '绿', { price: 2.5 }), sku('4', '绿', { image: '' })]);
  const rows = () =>
    [...document.querySelectorAll('tbody tr')].map(row =>
      [...row.querySelectorAll('.sku-number, .sku-mark')].map(({ textContent }) => textContent).join(' '),
    );
  // The numbers follow the form, the rows follow the issues: SKU 3 stands first and is still
  // number 3.
  assert.deepEqual(rows(), ['3 低于3元', '4 缺图', '1', '2']);

  const remove = async (id: string) => {
    const button = document.querySelector<HTMLElement>(`#builder-edit-sku-${id} .sku-remove`);
    await act(async () => {
      button?.focus();
      button?.click();
    });
    return document.activeElement?.closest('tr')?.dataset.skuId;
  };
  // The rows stand as 3, 4, 1, 2, so the focus goes from the removed SKU 1 to the row below it.
  assert.equal(await remove('1'), '2');
  // SKU 3 is now second in the form and SKU 4 third, so their numbers drop by one.
  assert.deepEqual(rows(), ['2 低于3元', '3 缺图', '1']);
  await remove('2');
  assert.equal(await remove('3'), '4');
});

test('a price for all SKUs is taken with Enter, and is not left over in its field', async () => {
  await show([sku('1', '红'), sku('2', '蓝')]);
  await type('批量价格', '31.5');
  // Typing alone changes no price.
  assert.deepEqual(values('price'), [59.9, 59.9]);
  const enter = new window.KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  await act(async () => field('批量价格').dispatchEvent(enter));
  assert.deepEqual(values('price'), [31.5, 31.5]);
  assert.equal(field('批量价格').value, '');
});

test('undoing a price or an image for many SKUs keeps later edits', async () => {
  await show([sku('1', '红'), sku('2', '蓝', { image: '' }), sku('3', '绿')], { selected: ['1', '2'] });
  await act(async () => field('批量图片').dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
  await act(async () =>
    (document.querySelector('.ant-select-item-option[title="b"]') as HTMLElement).click(),
  );
  await press('应用到勾选');
  // SKU 3 isn't ticked and keeps its image.
  assert.deepEqual(values('image'), ['b', 'b', 'a']);
  // The seller gives the last one the same image.
  await act(async () => change(({ skus = [] }) => ({ skus: skus.with(2, sku('3', '绿', { image: 'b' })) })));
  await type('价格-1', '70');
  await leave();
  await type('批量价格', '80');
  await press('应用到全部');
  await type('价格-2', '90');
  await leave();
  await press('撤销');
  // SKU 1 goes from 80 back to the 70 typed before the batch, and SKU 3 to 59.9. SKU 2 no longer
  // has the batch's 80, so its 90 stays.
  assert.deepEqual(values('price'), [70, 90, 59.9]);
  assert.deepEqual(values('image'), ['b', 'b', 'b']);
  await press('撤销');
  // The second undo reaches the older image batch. SKU 3 has the same image but wasn't part of
  // that batch, so it keeps it.
  assert.deepEqual(values('image'), ['a', '', 'b']);
  assert.deepEqual(values('price'), [70, 90, 59.9]);
});

test('specs get the first names of the store as soon as a SKU needs them, and lose their texts with them', async t => {
  const names = () => [form.spec1, form.spec2];
  const [none, small, large] = [sku('1', ''), sku('1', '小'), sku('2', '大')];
  const choose = async (label: string, name: string) => {
    await act(async () => field(label).dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
    // Options of a list that was opened earlier can still be in the document, so the last match is
    // the one to click.
    const options = [...document.querySelectorAll<HTMLElement>('.ant-select-item-option')];
    await act(async () => options.findLast(({ textContent }) => textContent === name)?.click());
  };

  await show([{ ...none, value2: '' }], { names: {} });
  // Names are on offer, but no SKU has a text that needs one.
  assert.deepEqual(names(), [undefined, undefined]);
  await type('规格一-1', '小');
  await leave();
  assert.deepEqual(names(), ['颜色', undefined]);
  await type('规格二-1', '薄');
  await leave();
  assert.deepEqual(names(), ['颜色', '尺码']);

  // Here, nothing brings the texts back.
  const questions = t.mock.method(ActionModal, 'confirm', () => undefined).mock;
  await choose('规格二名称', '不用');
  // The question is still open, so neither the name nor the text has changed.
  assert.deepEqual([...names(), values('value2')], ['颜色', '尺码', ['薄']]);
  await act(async () => questions.calls[0]?.arguments[0]?.onOk?.());
  // A name taken away is an empty string, unlike one that was never set. The text goes with it.
  assert.deepEqual([...names(), values('value2')], ['颜色', '', ['']]);
  await type('规格二-1', '厚');
  await leave();
  // A new text needs a name again, and brings it back.
  assert.deepEqual(names(), ['颜色', '尺码']);

  await act(async () => root.unmount());
  root = createRoot(document.getElementById('root') as HTMLElement);
  await show([small, large], { names: { spec1: '材质', spec2: '' } });
  assert.deepEqual(names(), ['材质', '']);
  assert.match(document.querySelector('.sku-first')?.textContent ?? '', /材质.*沿用原名/);
  // Several SKUs can't do without their first spec.
  await choose('规格一名称', '不用');
  assert.equal(form.spec1, '材质');

  // A program may still be at work on a listing that the seller only looks at.
  await show([small], { names: {} });
  // The SKU has both texts, but merely showing it changes nothing in the form.
  assert.deepEqual(names(), [undefined, undefined]);

  // Without a name, nobody could adopt the plan, and its store is often chosen only later.
  await act(async () => root.unmount());
  root = createRoot(document.getElementById('root') as HTMLElement);
  await show([{ ...small, value2: '' }], { names: { spec1: '规格' }, isPlan: true });
  await type('规格二-1', '薄');
  await leave();
  // This second name isn't among those that invoke answers with: a plan gets one without the
  // store.
  assert.deepEqual(names(), ['规格', '数量']);
});

test('a click on the image of a SKU offers those of the draft', async () => {
  await show([sku('1', '红')]);
  await act(async () => field('SKU图片-1').click());
  await act(async () =>
    (document.querySelector('.ant-select-item-option[title="b"]') as HTMLElement).click(),
  );
  assert.deepEqual(values('image'), ['b']);
});

test('spec names that were not answered can be read again', async t => {
  // Replaced before show, so that the wait which begins there runs on the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Never settles, so only the passing of time can end the wait. After 30 seconds the retry button
  // is there, and pressing it asks a second time.
  const ask = t.mock.method(window.listingApp, 'invoke', () => new Promise(() => {}));
  await show([sku('1', '红')], { names: {} });
  await act(async () => t.mock.timers.tick(30_000));
  await press('重试');
  assert.equal(ask.mock.callCount(), 2);
});
