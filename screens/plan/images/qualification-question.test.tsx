/*
 * Renders the question with a hand-made editor whose `editData` runs the change it is given and
 * keeps the result in `saved`. The test takes the path of a category that needs a certificate:
 * saving without a kind must store nothing, and saving with one stores it trimmed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ProductData } from '../../../contract/preparation.ts';
import type { Editor } from '../plan-editor/editor.ts';
import { QualificationQuestion } from './qualification-question.tsx';

test('a seller whose category needs a certificate says which one, and can have images made', async () => {
  const saved: ProductData[] = [];
  const editor = {
    product: { editData: (change: () => ProductData) => saved.push(change()) },
    job: { id: 'p', form: { category1: '玩具', category2: '益智玩具', category3: '积木' }, preparation: {} },
    state: { editable: true },
  } as unknown as Editor;
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root.render(<QualificationQuestion editor={editor} />));
  const press = (label: string) =>
    act(async () => document.querySelector<HTMLElement>(`[data-action-label=${label}]`)?.click());
  await press('需要资质');
  await press('保存');
  assert.deepEqual(saved, [], 'the store wants to know which one');

  const field = document.querySelector<HTMLInputElement>('[aria-label=需要哪种资质]');
  await act(async () => {
    // React overrides the `value` setter on the element itself to track changes. A plain
    // assignment would go through it, and the event would then seem to bring nothing new. The
    // setter of the prototype avoids that, so the bubbling event reaches `onChange`.
    Object.getOwnPropertyDescriptor(window.HTMLInputElement.prototype, 'value')?.set?.call(field, ' 3C证书 ');
    field?.dispatchEvent(new window.Event('input', { bubbles: true }) as never);
  });
  await press('保存');
  assert.deepEqual(saved, [{ qualification: { status: 'required', source: '3C证书' } }]);
  await act(async () => root.unmount());
});
