/*
 * Draws the panel with a recognised result, clicks its confirm button and compares what
 * `confirmedParams` makes of the values handed over. The first click comes before any typing, the
 * later ones while a field still has the focus. Each confirmation adds an entry to `sent`, so its
 * length also shows when a click was held back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type {
  ConfirmedIntake,
  RecognizedIntake,
} from '../../../../../contract/products/photo-recognition.ts';
import type { PlannedJob } from '../../../open-product/index.ts';
import { confirmedParams } from './confirmed-params.ts';
import { OneClickIntakePanel } from './index.tsx';

/**
 * Only photo `b` has the override set: `a` shows that a false one is left out, `b` that a true one
 * is passed on.
 */
const photo = (ref_key: string, role_candidate: string) => {
  return { ref_key, role_candidate, sku_ref_keys: ['s1'], sku_manual_override: ref_key === 'b', error: null };
};
const model = (value: string | number) => ({ value, source: 'model', pending: true });
const VALUES = {
  source_specification: model('640ml'),
  source_quantity: model(1),
  source_unit: model('个'),
  depicted_quantity: model(2),
  depicted_unit: model('个'),
};
/**
 * The `provenance` of the row and the `error` of the photos are there to be dropped. The strict
 * comparison with `CONFIRMED` would fail if either were sent.
 */
const RECEIPT = {
  request_id: 'q',
  request_digest: 'd',
  previews: {},
  images: [photo('a', 'product_primary'), photo('b', 'style_reference')],
  sku_candidates: [{ ref_key: 's1', id: 's1', ...VALUES, provenance: { quantity: model(1) } }],
  appearance: { value: '透明盒身' },
  relations: { value: ['大盒更宽', '一样高'] },
} as unknown as RecognizedIntake;
const CONFIRMED = {
  images: [
    { ref_key: 'a', role: 'product_primary', sku_ids: ['s1'], confirmed: true },
    { ref_key: 'b', role: 'style_reference', sku_ids: ['s1'], confirmed: true, sku_manual_override: true },
  ],
  sku_candidates: [{ id: 's1', ...VALUES }],
  sku_confirmed: true,
  product_metadata: {
    appearance: { value: '透明盒身', confirmed: true },
    relations: { value: ['大盒更宽', '一样高'], confirmed: true },
  },
};

test('what the seller leaves as it is arrives unchanged, and what they are typing counts with the click', async () => {
  const sent: ConfirmedIntake[] = [];
  const job = { id: 'p', preparation: {}, form: {} } as PlannedJob;
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(
      <OneClickIntakePanel
        job={job}
        receipt={RECEIPT}
        busy={false}
        onRetry={() => {}}
        onCancel={() => {}}
        onConfirm={values => sent.push(confirmedParams(values))}
      />,
    ),
  );
  // React remembers the value last set on the element itself, so a plain assignment would make the
  // input event look like no change. The setter of the prototype goes round that. No blur follows:
  // the text is still being typed when the button is clicked.
  const type = (selector: string, text: string) =>
    act(async () => {
      const field = document.querySelector<HTMLInputElement | HTMLTextAreaElement>(selector);
      field?.focus();
      const { prototype } = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement;
      Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(field, text);
      field?.dispatchEvent(new window.Event('input', { bubbles: true }) as never);
    });
  // A click from a script doesn't move the focus, so the panel itself has to take over the open
  // field.
  const confirm = () =>
    act(async () => document.querySelector<HTMLElement>('[data-action-label^=全部确认]')?.click());

  await confirm();
  assert.deepEqual(sent, [CONFIRMED]);

  await type('#facts-0-source_quantity', '1.5');
  await confirm();
  assert.equal(sent.length, 1, 'the host would refuse it');
  await type('#facts-0-source_quantity', '3');
  // Three separators in one text: the full-width one, the half-width one and a line break. The
  // empty piece at the end disappears, and the dot in 1.5 doesn't split.
  await type('textarea[rows="2"]', '大盒更宽；1.5 倍高;\n');
  await confirm();
  const { sku_candidates, product_metadata } = sent[1] ?? {};
  // The typed text arrives as a number, and its source is no longer the model.
  assert.deepEqual(sku_candidates?.[0]?.source_quantity, { value: 3, source: 'manual', pending: true });
  assert.deepEqual(product_metadata?.relations?.value, ['大盒更宽', '1.5 倍高']);
  await act(async () => root.unmount());
});
