/*
 * Checks how the SKU texts of a link are read, changed and adopted, against a small link that
 * counts its own revisions. Each entry in `sent` is an operation followed by the revision it
 * named, so "sku_copy_replace1" is a replacement made for revision 1. Tests make the next answer
 * fail with `fail`, move the link on with `change`, or delay the word search with `hold`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { LinkState, SharedSkuWork } from '../../../contract/rounds/sku-texts.ts';
import type { SkuCopyDraftChange } from '../../../contract/skus/texts.ts';
import { createLinkTexts } from './link-texts.ts';

const ENTERED = { kind: 'requirement', value: '短', editor_state: {} } as SkuCopyDraftChange;
const REPLACEMENT = { search: '红', replacement: '酒红', scope: 'all' } as const;

/** A link whose texts change with each replacement. `fail` makes the next answer to an operation a failure. */
function openLink() {
  const sent: string[] = [];
  const failures = new Map<string, { before?: string; after?: string }>();
  let revision = 1;
  let held = Promise.resolve();
  const texts = createLinkTexts({
    async send(content: SharedSkuWork) {
      const { operation = 'get' } = content;
      const shown = 'revision' in content ? content.revision : '';
      sent.push(`${operation}${shown}`);
      // Each answer takes a moment, so changes that didn't wait for each other would overlap and
      // show in `sent`.
      await pause(1);
      // `before` fails without touching the texts, while `after` fails once the revision has gone
      // up, like an answer that got lost. Each failure is used once.
      const { before, after } = failures.get(operation) ?? {};
      failures.delete(operation);
      if (before) throw new Error(before);
      if (operation === 'sku_copy_candidates') await held;
      if (operation === 'sku_copy_replace') revision += 1;
      if (after) throw new Error(after);
      return { job: { revision, preparation_revision: revision } } as LinkState;
    },
    async decide({ operation, revision: shown }) {
      sent.push(`${operation}${shown}`);
      // A decision for another revision than the present one is refused with undefined, not
      // thrown.
      if (shown !== revision) return undefined;
      revision += 1;
      return { job: { revision, preparation_revision: revision } } as LinkState;
    },
    // The seller always sees revision 2 here, whatever the link has come to.
    shown: () => ({ revision: 2, preparation_revision: 2 }),
  });
  return {
    texts,
    sent,
    fail: (operation: string, failure: { before?: string; after?: string }) =>
      failures.set(operation, failure),
    change: () => {
      revision += 1;
    },
    hold(until: Promise<void>) {
      held = until;
    },
  };
}

test('changes are sent one after the other, each for the texts that the one before has left', async () => {
  const { texts, sent } = openLink();
  await Promise.all([
    texts.keepEntered(ENTERED),
    texts.run('sop.preparation_sku_copy_replace', REPLACEMENT),
    texts.keepEntered(ENTERED),
  ]);
  // Each change reads first. Keeping a draft leaves the revision at 1, the replacement raises it
  // to 2, and the last draft must name 2.
  const expected = ['get', 'draft_changed1', 'get', 'sku_copy_replace1', 'get', 'draft_changed2'];
  assert.deepEqual(sent, expected);
});

test('a failed read is repeated, and the texts are only read again when the link has others', async () => {
  const { texts, sent, fail } = openLink();
  fail('get', { before: '磁盘已满' });
  await texts.follow(1);
  assert.deepEqual([texts.state().readFailure, texts.state().job], ['磁盘已满', null]);
  await texts.follow(1);
  assert.deepEqual([texts.state().readFailure, texts.state().job?.revision], ['', 1]);
  // Revision 1 is known and the last read was good, so nothing is sent: two reads for three calls.
  await texts.follow(1);
  assert.equal(sent.length, 2);
});

test('a replacement whose answer was lost counts as done when the texts show it, and a refused one never', async () => {
  const { texts, sent, fail, change } = openLink();
  const replace = () => texts.run('sop.preparation_sku_copy_replace', REPLACEMENT);
  // The text leaves doubt, so the texts are read again. They went from revision 1 to 2, which
  // counts as success.
  fail('sku_copy_replace', { after: '是否已修改还未知' });
  await replace();
  assert.equal(texts.state().job?.revision, 2);

  // The same doubt, but the second read still finds revision 2, so the failure is passed on.
  fail('sku_copy_replace', { before: '是否已修改还未知' });
  await assert.rejects(replace(), /未知/);
  // A conflict leaves no doubt, so it is thrown without a second look at the texts.
  fail('sku_copy_replace', { before: '资料版本冲突' });
  const refused = replace();
  change();
  await assert.rejects(refused, /冲突/);
  // One for each call: a replacement in doubt is looked up, not sent again.
  assert.equal(sent.filter(operation => operation.startsWith('sku_copy_replace')).length, 3);
});

test('the seller goes on with the texts while a model looks for words', async () => {
  const { texts, hold } = openLink();
  const model = Promise.withResolvers<void>();
  hold(model.promise);
  const request = { dimension: 'value1', position: 'prefix', candidate_count: 1 } as const;
  const words = texts.run('sop.preparation_sku_copy_candidates', { request });
  // Only the read before the word search takes a turn. If the search held it too, this line would
  // wait forever, as the model is released after it.
  await texts.run('sop.preparation_sku_copy_replace', REPLACEMENT);
  model.resolve();
  await words;
});

test('the seller adopts the texts that are on screen, and not what has come since', async () => {
  const { texts, sent, change } = openLink();
  // This brings the link to revision 2, the one on screen. The decision names that revision
  // without reading first.
  change();
  assert.equal(await texts.saveLinkSkuChanges('save_and_adopt'), true);
  assert.deepEqual([texts.state().restarts, sent], [1, ['save_and_adopt2']]);
  // The first decision has raised the revision to 3 while 2 is still shown, so this one is refused
  // and the editor doesn't restart.
  assert.equal(await texts.saveLinkSkuChanges('save_and_adopt'), false);
  assert.equal(texts.state().restarts, 1);
});
