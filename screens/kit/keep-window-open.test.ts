/*
 * Plays the closing of a window with events it sends itself, and checks when the guard holds it
 * back, asks the page and closes it after all.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { guardWindow } from './keep-window-open.ts';

const close = mock.method(window, 'close', () => {});
const end = mock.fn();

beforeEach(() => {
  close.mock.resetCalls();
  end.mock.resetCalls();
});

/** Answers whether the window stayed open. */
function closeWindow(): boolean {
  // `dispatchEvent` returns false when a listener has called `preventDefault`, which is how the
  // guard keeps the window open.
  return !window.dispatchEvent(new window.Event('beforeunload', { cancelable: true }));
}

test('the window closes at once without unsaved edits, and otherwise when the page allows it', async () => {
  for (const { unsaved, mayLeave, closed } of [
    { unsaved: false, mayLeave: true, closed: 0 },
    { unsaved: true, mayLeave: true, closed: 1 },
    { unsaved: true, mayLeave: false, closed: 0 },
  ]) {
    // `beforeEach` runs once for the whole test, so calls from the previous case would still be
    // counted here.
    close.mock.resetCalls();
    const answer = Promise.withResolvers<boolean>();
    const asked = mock.fn(() => answer.promise);
    const edits = { hasUnsavedEdits: () => unsaved, mayLeave: asked, end };
    const release = guardWindow(edits);
    assert.equal(closeWindow(), unsaved);
    // The second attempt comes while the answer is pending. It is held back too, but the page
    // isn't asked again.
    assert.equal(closeWindow(), unsaved);
    assert.equal(asked.mock.callCount(), unsaved ? 1 : 0);
    answer.resolve(mayLeave);
    // Lets the guard go on after its `await` before the calls are counted.
    await new Promise(setImmediate);
    assert.equal(close.mock.callCount(), closed);
    // After the page has allowed it, the window can always close.
    assert.equal(closeWindow(), unsaved && !mayLeave);
    release();
  }
});

test('when the window closes without a question, the page saves the edits', () => {
  const release = guardWindow({ hasUnsavedEdits: () => false, mayLeave: async () => true, end });
  window.dispatchEvent(new window.Event('pagehide'));
  assert.equal(end.mock.callCount(), 1);
  release();
});
