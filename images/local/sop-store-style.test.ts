/*
 * Runs the registry of store styles against a real file, from saving and listing to resolving and
 * refusing. Each test opens its own registry in a temporary directory, and `because` turns an
 * expected reason into a check for `assert.throws` and `assert.rejects`. Within a test the steps
 * build on each other: revisions saved early are what later steps replace, bind to or write back
 * in a damaged form.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { FORBIDDEN, type StoreStyleProfile } from '../../contract/images/store-styles.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { createRegistry, storeIds, validateVisual } from './sop-store-style.ts';

const VISUAL = {
  background: '#ffffff',
  lighting: 'preserve_source',
  alignment: 'center',
  subject_ratio: { min: 0.6, max: 0.8 },
  safe_margin_ratio: 0.05,
  forbidden: FORBIDDEN,
};
const GREY = { ...VISUAL, background: '#f5f5f5' };

function openRegistry(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'styles-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const registry = createRegistry({ root });
  const save = (store_id: string, base_revision: number, visual: object = VISUAL, evidence = '已核对') =>
    registry.save({ store_id, base_revision, visual, evidence });
  // The path is spelled out again, so a registry that moves its file fails these tests.
  return { ...registry, save, file: join(root, 'runtime/sop-api/store-styles.json') };
}

/** What programs learn from a refusal. */
const because =
  (reason: string, details: object = {}) =>
  (error: unknown) => {
    assert.ok(error instanceof NeedsReviewError, String(error));
    // Compares the whole analysis, so a missing or additional detail fails as well.
    assert.deepEqual(error.analysis, { decision: 'needs_review', reason, ...details });
    // Node takes a validation function as passed only when it returns true.
    return true;
  };

test('a style grows by revisions, and nobody replaces what he has not seen', async t => {
  const { save, list, file } = openRegistry(t);
  assert.deepEqual(list(), []);
  await assert.rejects(save('a', 1), because('revision_conflict', { current_revision: 0, base_revision: 1 }));
  assert.equal(existsSync(file), false);

  const first = await save('a', 0);
  const second = await save('a', 1, GREY);
  assert.deepEqual([second.revision, second.profile_id], [2, first.profile_id]);
  // One revision behind and one ahead of the last. The default white style differs from the saved
  // grey one, so 1 isn't taken for a repeated save.
  for (const base_revision of [1, 3])
    await assert.rejects(
      save('a', base_revision),
      because('revision_conflict', { current_revision: 2, base_revision }),
    );
  // The answer to a save can be lost, and then it is sent again.
  assert.deepEqual(await save('a', 1, GREY), second);

  // Saves of one file take turns: the second save for 'b' finds revision 1 where it expected 0,
  // while 'c' has a count of its own.
  const together = await Promise.allSettled([save('b', 0), save('b', 0, GREY), save('c', 0)]);
  assert.deepEqual(
    together.map(({ status }) => status),
    ['fulfilled', 'rejected', 'fulfilled'],
  );
  assert.deepEqual(
    list(['a', 'c']).map(({ store_id, revision }) => store_id + revision),
    ['a1', 'a2', 'c1'],
  );
});

test('images for several stores follow one style, and keep the revision that they were planned with', async t => {
  const { save, resolve } = openRegistry(t);
  const white = [await save('a', 0), await save('b', 0)];
  // Repeated stores count once and the result is sorted by store, hence 'a' before 'b'.
  assert.deepEqual(resolve(['b', 'a', 'b']), white);
  await save('b', 1, GREY);
  assert.throws(() => resolve(['a', 'b']), because('resolve_visuals_differ'));
  assert.throws(() => resolve(['a', 'd']), because('resolve_profile_missing', { store_id: 'd' }));
  // By now the last styles differ, but the bindings still lead to the two white revisions.
  assert.deepEqual(resolve(['a', 'b'], white), white);

  const [a, b] = white as [StoreStyleProfile, StoreStyleProfile];
  const { store_id, profile_id, revision, digest } = b;
  const named = { store_id, profile_id, revision, digest };
  assert.deepEqual(resolve(['b'], [named]), [b]);
  // In order: too few, not a list, one store twice, a revision whose digest is another, a store
  // that wasn't asked for, and a binding that contradicts the saved style.
  const cases: [reason: string, bindings: unknown][] = [
    ['resolve_binding_required', [a]],
    ['resolve_binding_required', { a, b }],
    ['resolve_binding_invalid', [a, a]],
    ['resolve_binding_mismatch', [a, { ...named, revision: 2 }]],
    ['resolve_binding_mismatch', [a, { ...named, store_id: 'c' }]],
    ['resolve_binding_content_mismatch', [a, { ...named, visual: GREY }]],
  ];
  for (const [reason, bindings] of cases)
    assert.throws(
      () => resolve(['a', 'b'], bindings),
      (error: NeedsReviewError) => error.analysis.reason === reason,
      reason,
    );
});

test('a style that local images could not follow is refused', async t => {
  const { save } = openRegistry(t);
  // The ratios fail one rule each: a maximum below the minimum, a minimum above 0.85, a maximum
  // above 0.95, and an unknown field. The reversed list shows that its order counts.
  const cases: [part: string, value: unknown][] = [
    ['background', '#000000'],
    ['alignment', 'left'],
    ['subject_ratio', { min: 0.3, max: 0.2 }],
    ['subject_ratio', { min: 0.9, max: 0.9 }],
    ['subject_ratio', { min: 0.5, max: 0.96 }],
    ['subject_ratio', { min: 0.5, max: 0.6, mid: 0.55 }],
    ['safe_margin_ratio', 0.02],
    ['forbidden', FORBIDDEN.toReversed()],
    ['forbidden', undefined],
  ];
  for (const [part, value] of cases)
    assert.throws(() => validateVisual({ ...VISUAL, [part]: value }), because(`visual_${part}`));
  assert.throws(() => validateVisual({ ...VISUAL, logo: true }), because('visual_fields'));
  // Blank text, and one character more than the limit of 4096.
  for (const evidence of [' ', '字'.repeat(4097)])
    await assert.rejects(save('a', 0, VISUAL, evidence), because('evidence_invalid'));
  assert.throws(() => storeIds({ store_ids: ['../a'] }), because('store_id_invalid'));
  // The list wins over the single `store_id`, so 'c' doesn't appear.
  assert.deepEqual(storeIds({ store_ids: ['b', 'a', 'b'], store_id: 'c' }), ['a', 'b']);
});

test('a file that was edited by hand is refused, and stays as it is', async t => {
  const { save, list, file } = openRegistry(t);
  const [first, second, third] = [await save('a', 0), await save('a', 1, GREY), await save('a', 2)];
  // Each case breaks one rule. Changed evidence leaves the digest of the visual intact, a changed
  // visual doesn't; [first, third] skips revision 2; and JSON drops the undefined list altogether.
  const cases: [reason: string, content: unknown][] = [
    ['snapshot_digest_mismatch', [{ ...first, evidence: '改过' }]],
    ['snapshot_visual_digest_mismatch', [{ ...first, visual: GREY }]],
    ['snapshot_fields', [{ ...first, note: '' }]],
    ['snapshot_identity', [{ ...first, revision: 0 }]],
    ['registry_revision_sequence', [first, third]],
    ['registry_duplicate_revision', [first, second, second]],
    ['registry_fields', undefined],
  ];
  for (const [reason, profiles] of cases) {
    const edited = JSON.stringify({ version: 1, profiles });
    writeFileSync(file, edited);
    assert.throws(() => list(), because(reason));
    await assert.rejects(save('b', 0), /被改动过/);
    // The refused save must not write, or the edited content would be lost before anybody could
    // restore it.
    assert.equal(readFileSync(file, 'utf8'), edited);
  }
  writeFileSync(file, '{');
  assert.throws(() => list(), because('registry_corrupt'));
});
