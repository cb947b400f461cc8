/*
 * Checks the sentence about AI for slots that are drawn locally, painted whole, or drawn with
 * painted scene cards or a painted background.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { acceptanceTexts } from './acceptance-texts.ts';

test('the listing keeps how much of its images was made with AI', () => {
  const drawn = { production: { method: 'local_t1_template' } };
  const painted = { production: { method: 'provider_full_generation' } };
  const cases: [slots: object[], text: RegExp][] = [
    [[drawn], /没有用AI生成/],
    [[drawn, painted], /^1 张由AI生成（即梦）/],
    [[drawn, { ...drawn, scene_cards: [painted, painted] }], /^1 张里的场景由AI生成（即梦）/],
    [[painted, { ...drawn, detail_visual: painted }], /^1 张由AI生成，1 张里的背景由AI生成/],
  ];
  for (const [slots, text] of cases) {
    // The empty second argument means nothing was typed; a typed ai_label_evidence would replace
    // the sentence under test.
    const { ai_label_evidence } = acceptanceTexts({ slots, model_info: { model_name: '即梦' } } as never, {});
    assert.match(ai_label_evidence, text);
  }
});
