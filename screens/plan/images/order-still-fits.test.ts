/*
 * Compares one fixed order with four drafts, asking isOrderCurrent about each both with and
 * without orGoesOn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlannedJob } from '../open-product/index.ts';
import { isOrderCurrent } from './order-still-fits.ts';

const image = { scene: '', reference_ids: [] };
const made = { ...image, id: 'made', copy: '加厚' };
/**
 * Has the same id as `late`, because an image is recognized by its id once it gets what it lacked.
 */
const waits = { ...image, id: 'late', copy: '', needs_input: '缺少尺寸' };
const late = { ...image, id: 'late', copy: '宽 30 厘米' };

test('images that get what they lacked leave an order as it is, and changed ones need another', () => {
  // In the second case, `late` counts as an image that wasn't ordered, so the answer is false.
  // With orGoesOn its id is left out, only `made` remains on both sides, and the answer is true.
  const cases: [images: object[], isCurrent: boolean, canGoOn: boolean][] = [
    [[made, waits], true, true],
    [[made, late], false, true],
    [[{ ...made, copy: '加宽' }, late], false, false],
    [[late], false, false],
  ];
  for (const [images, isCurrent, canGoOn] of cases) {
    const adopted = { images: [made, waits] };
    const operation_plan = { image_request_id: 'r', adopted, image_draft: { images } };
    const requests = { r: { id: 'r', state: 'claimed' } };
    const job = { preparation: { operation_plan, requests } } as unknown as PlannedJob;
    const state = { job, unsaved: {} };
    assert.deepEqual(
      [isOrderCurrent(state), isOrderCurrent(state, { orGoesOn: true })],
      [isCurrent, canGoOn],
    );
  }
});
