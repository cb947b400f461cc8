/*
 * Draws the real editor of the SKU texts with React and clicks through it, with a fake action in
 * place of the requests. The tests find buttons by their labels and look at what is sent, what is
 * disabled and which warning is shown. A DOM with an element 'root' has to exist before this
 * module loads, because the React root is created at once and reused by both tests.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { report } from '../../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyEditorState, SkuCopyPreview } from '../../../contract/skus/texts.ts';
import { SkuCopyEditor } from './editor.tsx';
import type { RunSkuCopy } from './product.ts';

const root = createRoot(document.getElementById('root') as HTMLElement);
// Unmounts the editor, so that an open preview or entered text doesn't reach the next test.
afterEach(() => act(async () => root.render(null)));

const FORM = { spec1: '颜色', skus: [{ ...emptySku('a'), value1: '红色' }] };

/** The preview of a text for the only SKU, with one claim that nobody has confirmed. */
function previewOf(value1: string): Partial<SkuCopyPreview> {
  const row = { id: 'a', value1, value2: '' };
  return {
    token: value1,
    revision: 3,
    preparation_revision: 0,
    originals: {},
    rows: [{ ...row, before1: '红色', before2: '' }],
    length_check: report(FORM, [row]),
    claims: [{ key: 'k', text: '精选', conditions: '以实物为准', scope: '', confirmed: false }],
    fact_conflict_warnings: [],
  };
}

/**
 * Calling this again while the editor is mounted changes its props and keeps its state. An open
 * preview stays as it was, and the new `text` appears only after the next request for a preview.
 */
async function show(text: string, revision = 3): Promise<void> {
  const action = async () => previewOf(text);
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <SkuCopyEditor
          job={{ id: 'd1', revision, form: FORM, preparation: {} }}
          form={FORM}
          action={action as unknown as RunSkuCopy}
        />
      </ConfigProvider>,
    ),
  );
}

/**
 * Gives undefined when no label matches exactly. The checks of `disabled` then fail, since
 * undefined is neither true nor false, but a click on it does nothing.
 */
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label);
const click = (element?: HTMLElement | null) => act(async () => element?.click());
const confirm = () => click(document.querySelector<HTMLElement>('.sku-copy-claims input'));

test('a double click replaces a text once, although the first click has done its work before the second', async () => {
  const sku_copy_editor_state = { searchText: '红', replacementText: '酒红' } as SkuCopyEditorState;
  const sent: string[] = [];
  const action = async (type: string) => {
    sent.push(type);
    return { hit_sku_count: 1, replacement_count: 1 };
  };
  await act(async () =>
    root.render(
      <SkuCopyEditor
        job={{ id: 'd1', revision: 1, form: FORM, preparation: { sku_copy_editor_state } }}
        form={FORM}
        action={action as unknown as RunSkuCopy}
        onDraftChange={() => {}}
      />,
    ),
  );
  // `detail` is the browser's count of clicks in a row, so 2 marks the second half of a double
  // click. Each event has its own `act`, so the first request is over by then and a check for a
  // running request couldn't stop the second.
  for (const detail of [1, 2])
    await act(async () => button('替换')?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail })));
  assert.deepEqual(sent, ['sop.preparation_sku_copy_replace']);
});

test('new texts can be used when the seller answers for their words, as long as they fit and nothing has changed', async () => {
  await show('精选红色');
  await click(button('预览文案'));
  assert.equal(button('使用')?.disabled, true);
  await confirm();
  assert.equal(button('使用')?.disabled, false);
  // Just the revision differs from the drawing before, so the button is disabled again for that
  // reason alone.
  await show('精选红色', 4);
  assert.equal(button('使用')?.disabled, true);
  assert.match(document.body.textContent, /预览后商品资料有改动/);

  await click(button('取消'));
  // At 31 characters, the text is one over the limit. The revision is back at 3 and the claim gets
  // confirmed, which leaves the length as the one thing in the way.
  await show('长'.repeat(31), 3);
  await click(button('预览文案'));
  await confirm();
  assert.equal(button('使用')?.disabled, true);
  assert.match(document.body.textContent, /文案超出适用字数或包含禁止内容，请关闭预览后修改。/);
});
