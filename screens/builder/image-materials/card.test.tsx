import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { AssetCategory, Draft } from '../../../contract/drafts.ts';
import { testDraft } from '../../../contract/test-draft.ts';
import type { RunAction } from '../draft-editor/index.ts';
import { ImageMaterialsCard } from './index.ts';

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

const asset = (id: string, category: AssetCategory) => ({ id, name: id, category, file: id, sha256: '' });
const draft = testDraft({
  assets: [asset('a', 'main'), asset('x', 'detail'), asset('b', 'main'), asset('c', 'main')],
});

const sent: [type: string, payload: unknown][] = [];
let refusal = '';
const invoke = async (type: string, payload: unknown) => {
  if (type.startsWith('builder.')) sent.push([type, payload]);
  if (refusal) throw new Error(refusal);
  return null;
};
Object.assign(window, { listingApp: { invoke } });

/** The draft was saved after it was shown, so the action gets a newer revision. */
const run: RunAction = async <R,>(task: (draft: Draft) => R | Promise<R>): Promise<Awaited<R>> =>
  await task({ ...draft, revision: 7 });

const card = (id: string) => document.querySelector(`[data-image-id="${id}"]`) as HTMLElement;
const press = (id: string, label: string) => {
  const button = [...card(id).querySelectorAll('button')].find(({ textContent }) => textContent === label);
  return act(async () => button?.click());
};
const drag = async (moved: string, onto: string) => {
  const fire = async (target: HTMLElement, type: string) => {
    const event = new window.Event(type, { bubbles: true, cancelable: true });
    await act(async () => target.dispatchEvent(event));
    return event.defaultPrevented;
  };
  await fire(card(moved), 'dragstart');
  // Without both of these, the browser doesn't allow the drop.
  const accepted = [await fire(card(onto), 'dragenter'), await fire(card(onto), 'dragover')];
  if (accepted.every(Boolean)) await fire(card(onto), 'drop');
};

test('a moved image takes the place of the other one, by button and by dragging', async () => {
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <ImageMaterialsCard item={draft} editable act={run} accept={() => {}} follow={async () => {}} />
      </ConfigProvider>,
    ),
  );
  await act(async () => document.querySelector<HTMLElement>('[aria-label="预览主图"]')?.click());

  const moves: [move: () => Promise<void>, order: string][] = [
    [() => press('b', '前移'), 'bac'],
    [() => press('b', '后移'), 'acb'],
    [() => drag('c', 'a'), 'cab'],
    [() => drag('a', 'c'), 'bca'],
  ];
  for (const [move, order] of moves) {
    await move();
    assert.deepEqual(sent.splice(0), [
      ['builder.reorder_images', { id: 'd1', revision: 7, order: [...order] }],
    ]);
  }
  await press('a', '前移');
  await drag('b', 'b');
  assert.deepEqual(sent, []);
});

test('a failure in the open preview is shown above it', async t => {
  const said = t.mock.method(message, 'error', () => undefined);
  refusal = '图片正在使用';
  await press('a', '停用');
  assert.match(String(said.mock.calls[0]?.arguments[0]), /图片正在使用/);
});
