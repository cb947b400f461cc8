/*
 * Renders the warnings for one failure code after another and clicks the button, to see where each
 * code leads. The editor and the callbacks are replaced by one function that records the place or
 * image id it is given.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ConnectorPlanView } from '../../../../contract/images/making.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { DrawingProblems } from './drawing-problems.tsx';

test('each reason why images were not drawn leads to where the seller settles it', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const cases: [code: string, kind: string, button: string, leadsTo: string][] = [
    ['conservative_full_frame', 'main', '换照片', 'photos'],
    ['sku_anchor_missing', 'sku', '换照片', 'photos'],
    ['text_overflow', 'detail', '修改这张', 'i1'],
    ['specification_overflow', 'sku', '改规格', 'plan-copy'],
    ['missing_confirmed_field', 'detail', '补充资料', 'plan-basic'],
    ['style_mismatch', 'main', '改店铺风格', 'style'],
  ];
  for (const [code, kind, button, leadsTo] of cases) {
    const went: string[] = [];
    // push returns the new length, so this also resolves to true, as a successful move would.
    const go = async (place: string) => went.push(place) > 0;
    const slot = (plan_image_id: string) => {
      const failure_reasons = [{ code, reason: '原因' }];
      return { id: plan_image_id, plan_image_id, kind, sku_ids: ['s1'], failure_reasons };
    };
    // The first slot has no failure but still counts, so the others are images 2 and 3. They share
    // one reason and therefore one warning.
    const plan = { slots: [{ failure_reasons: [] }, slot('i1'), slot('i2')] } as unknown as ConnectorPlanView;
    const editor = { job: { id: 'p' }, open: go, navigate: go } as unknown as Editor;
    await act(async () =>
      root.render(
        <DrawingProblems editor={editor} plan={plan} change={go} changePhotos={() => void go('photos')} />,
      ),
    );
    const shown = document.querySelector<HTMLButtonElement>('.ant-alert button');
    assert.match(document.body.textContent, /第 2、3 张没有做成/);
    assert.equal(shown?.textContent?.trim(), button, code);
    await act(async () => shown?.click());
    // For “修改这张” the recorded place is i1: the button opens the first image of the group, not all
    // of them.
    assert.deepEqual(went, [leadsTo], code);
  }
});
