/*
 * Runs the category selects and the attribute panel in a real DOM against canned answers of the
 * host. A test sets form and draw, then acts on the page; the components call change, which
 * patches form and renders again, so that both the form and the screen can be checked. The
 * variables form, draw and sent are shared by the tests. The list of sent requests is never
 * cleared, and the first test compares all of it, so that test has to stay first.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { type FormPatch, patchedForm } from '../draft-editor/index.ts';
import { AttributePanel, CategoryPathSelects } from './index.ts';

/**
 * Starts from an optional free text attribute; weight overrides single properties, such as
 * required.
 */
const asked = (name: string, weight: Partial<AttributeDefinition>): AttributeDefinition => ({
  name,
  type: 'text',
  required: false,
  important: false,
  options: [],
  options_complete: false,
  search: false,
  multiple: false,
  free: true,
  ...weight,
});
/**
 * The payload plays no part in the answer: the lists of all category levels hold the same two
 * names, whatever their parents are.
 */
const answers: Record<string, unknown> = {
  'builder.category_options': ['收纳', '清洁'],
  'builder.category_attributes': {
    fields: [asked('产地', {}), asked('风格', { important: true }), asked('材质', { required: true })],
    sources: [],
    warnings: [],
    platform: true,
  },
};
const sent: { type: string; payload: unknown }[] = [];
Object.assign(window, {
  listingApp: {
    invoke: async (type: string, payload: unknown) => {
      sent.push({ type, payload });
      return answers[type];
    },
  },
});

const root = createRoot(document.getElementById('root') as HTMLElement);
let form: DraftForm;
let draw: () => ReactNode;
const show = () => act(async () => root.render(draw()));
/**
 * Plays the part of the editor that owns the form. It calls render without an act of its own,
 * because the edits happen inside the act of the test step that causes them.
 */
const change = (patch: FormPatch) => {
  form = patchedForm(form, patch);
  root.render(draw());
};
const find = <E extends HTMLElement>(selector: string) => document.querySelector<E>(selector) as E;
afterEach(() => act(async () => root.render(null)));

test('a new category clears the levels below it, and a stored name that is no longer listed can still be chosen', async () => {
  form = { category1: '家居', category2: '旧类目', category3: '盒' };
  draw = () => <CategoryPathSelects form={form} editable change={change} />;
  await show();
  // One list is read per level, each with the names chosen above it. The unlisted 旧类目 is passed on
  // as a parent like any other name.
  assert.deepEqual(
    sent.map(({ payload }) => payload),
    [{ parents: [] }, { parents: ['家居'] }, { parents: ['家居', '旧类目'] }],
  );
  const level = find('input[aria-label="二级类目"]');
  // The list of the select opens on mousedown; a plain click() would not send that event.
  await act(async () => level.dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
  const options = [...document.querySelectorAll<HTMLElement>('.ant-select-item-option')];
  assert.deepEqual(
    options.map(({ textContent }) => textContent),
    ['旧类目', '收纳', '清洁'],
  );
  await act(async () => options[2]?.click());
  assert.deepEqual(form, { category1: '家居', category2: '清洁', category3: '' });
  // The seller goes on with the list of the next level.
  assert.equal(document.activeElement, find('input[aria-label="三级类目"]'));
  assert.equal(document.activeElement?.getAttribute('aria-expanded'), 'true');
});

test('a category of any level is found by its name, and chosen with those above it', async () => {
  form = {};
  draw = () => <CategoryPathSelects form={form} editable change={change} />;
  await show();
  const first = find<HTMLInputElement>('input[aria-label="一级类目"]');
  await act(async () => first.dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
  await typeInto(first, '清');
  // Real time has to pass inside act, so that what the typing sets off is rendered before the
  // options are collected.
  await act(() => new Promise<void>(done => setTimeout(done, 50)));
  const options = [...document.querySelectorAll<HTMLElement>('.ant-select-item-option')];
  const names = options.map(({ textContent }) => textContent);
  // Matches of a higher level come first. As the levels share their names, 清洁 turns up at each of
  // them, and the path tells the matches apart.
  assert.deepEqual(names.slice(0, 4), ['清洁', '收纳 / 清洁', '清洁 / 清洁', '收纳 / 收纳 / 清洁']);
  // The option 收纳 / 收纳 / 清洁 fills three levels at once, although the search began in the field of
  // the first.
  await act(async () => options[3]?.click());
  assert.deepEqual(form, { category1: '收纳', category2: '收纳', category3: '清洁' });
});

test('no attribute moves when the rules arrive, and a question that has a value is one no more', async () => {
  form = { category1: '家居', category2: '收纳', attributes: [{ name: '颜色', value: '' }] };
  draw = () => <AttributePanel item={testDraft({ form })} editable change={change} />;
  await show();
  // The rules are read only after a pause on a timer, so the test waits it out in real time.
  await act(() => new Promise<void>(done => setTimeout(done, 650)));
  const names = () =>
    [...document.querySelectorAll<HTMLElement>('[data-attribute-name]')].map(
      cell => cell.dataset.attributeName,
    );
  // The empty row 颜色 stays first, then come the required 材质 and the important 风格. 产地 is neither
  // and has no row, so it is folded away.
  assert.deepEqual(names(), ['颜色', '材质', '风格']);

  const field = find<HTMLInputElement>('input[aria-label="建议属性值-材质"]');
  await act(async () => field.focus());
  await typeInto(field, '棉');
  await act(async () =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })),
  );
  // The new row is appended to the form, behind 颜色, which is index 1.
  assert.deepEqual(form.attributes?.[1], { name: '材质', value: '棉' });

  // The seller is still in the field: it has become the row, in the same place.
  assert.deepEqual(names(), ['颜色', '材质', '风格']);
  // The label has changed because the cell now has a row. The cursor is still there because the
  // row got the key of the question, 材质, so React kept the same input.
  assert.equal(document.activeElement, find('input[aria-label="属性值-材质"]'));
  // Only an attribute of the seller's own can get another name.
  const renamed = [...document.querySelectorAll('[aria-label^="修改属性名称"]')];
  assert.deepEqual(
    renamed.map(button => button.ariaLabel),
    ['修改属性名称-颜色'],
  );
});
