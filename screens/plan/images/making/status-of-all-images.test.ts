/*
 * Checks how a plan is turned into counts, groups and open points, without rendering anything.
 * Each case builds a small plan from the few fields that matter, derives its view and compares one
 * part of that. The ids given to the slots are what the blockers and failures of the cases refer
 * to.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { type Bucket, deriveImagePlanView } from './status-of-all-images.ts';

type Slot = Partial<ConnectorSlotView>;

/**
 * Slots get the ids i0, i1 and so on by their position. The given fields are spread last and win
 * over the usual ones, so a plan is 'paused' unless a case says otherwise.
 */
function planOf(slots: Slot[], plan: Partial<ConnectorPlanView> = {}): ConnectorPlanView {
  const usual = { kind: 'main', production: { method: 'provider_full_generation' }, quality_retries: 0 };
  return {
    state: 'paused',
    generation_ready: true,
    readiness_blockers: [],
    failure_reasons: [],
    slots: slots.map((slot, index) => ({ ...usual, id: `i${index}`, plan_image_id: `i${index}`, ...slot })),
    ...plan,
  } as ConnectorPlanView;
}

const asset = {} as never;
const wrong = { passed: false } as never;

test('each image is counted where the seller would look for it', () => {
  // Names the first slot. It moves a queued image to 'needs_review', but no longer matters once
  // the image has an asset.
  const blocked = { readiness_blockers: [{ slot_id: 'i0', code: 'v2_needs_input', reason: '' }] };
  const cases: [slot: Slot, plan: Partial<ConnectorPlanView>, bucket: Bucket][] = [
    [{ state: 'submitting' }, { state: 'working' }, 'processing'],
    // Nobody waits for the answer any more.
    [{ state: 'submitting' }, {}, 'unknown'],
    [{ state: 'received' }, {}, 'processing'],
    [{ state: 'downloaded', asset }, {}, 'ready'],
    [{ state: 'downloaded', asset, review: wrong }, {}, 'needs_review'],
    [{ state: 'qa_unknown', asset }, {}, 'unknown'],
    [{ state: 'queued' }, blocked, 'needs_review'],
    [{ state: 'completed', asset }, blocked, 'completed'],
    [{ state: 'rejected' }, { state: 'accepted' }, 'completed'],
  ];
  for (const [slot, plan, bucket] of cases) {
    // The plan has one slot, so a 1 in the expected bucket means that no other bucket has it.
    const { counts } = deriveImagePlanView(planOf([slot], plan));
    assert.equal(counts[bucket], 1, JSON.stringify([slot, plan]));
  }
});

test('what the seller has to settle is listed once, and not any more when the images are accepted', () => {
  const reason = (code: string, slot_id: string, text: string, sku_id?: string) =>
    ({ code, slot_id, reason: text, ...(sku_id && { sku_id }) }) as never;
  const plan: Partial<ConnectorPlanView> = {
    readiness_blockers: [reason('sku_anchor_missing', 'i0', '缺照片', 's1')],
    failure_reasons: [
      // The same photo is missing for another image.
      reason('sku_anchor_missing', 'i1', '缺少照片', 's1'),
      reason('quality_rejected', 'i1', '文字有误'),
      reason('quality_rejected', 'i1', '颜色有误'),
    ],
  };
  // The usual kind is 'main', so the second slot is grouped by its image type alone. The order
  // here differs from the expected one on purpose: groups follow their own fixed order, and those
  // without images are missing.
  const slots: Slot[] = [{ kind: 'sku' }, { image_type: 'standard_hero' }, { kind: 'detail' }];
  // Four issues give three entries. The two about SKU s1 become one, with the wording of the
  // blocker, which is read first. The two rejections of i1 have different reasons, so both stay.
  const view = deriveImagePlanView(planOf(slots, plan));
  assert.deepEqual(
    view.pending.map(({ reason }) => reason),
    ['缺照片', '文字有误', '颜色有误'],
  );
  assert.deepEqual(
    view.groups.map(({ name }) => name),
    ['标准主图', '详情图', 'SKU图'],
  );
  assert.deepEqual(deriveImagePlanView(planOf(slots, { ...plan, state: 'accepted' })).pending, []);
});
