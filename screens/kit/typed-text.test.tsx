/*
 * Mounts one field driven by useTypedText and checks when its text is sent, kept, replaced or
 * dropped. The helper `type` renders the field with its defaults, focuses it and types; each test
 * then moves the focus, dispatches events or renders other props. The synchronous `send` collects
 * what it takes in `sent` and throws for 'refused'; one test passes its own `send` that answers
 * with promises. The tests share one root, and beforeEach resets the lists and the warning count
 * but not the mounted field.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from './test-typing.ts';
import { useTypedText } from './typed-text.ts';
import { isTypingTaken, mayLeaveTyping, settleTyping } from './unsaved-texts.ts';

const warn = mock.method(message, 'warning', () => {});
mock.method(message, 'error', () => {});
const root = createRoot(document.getElementById('root') as HTMLElement);
let sent: string[];
/**
 * Once this is 'refused', `send` takes that text too, as if what it lacked had arrived.
 */
let accepted: string;

function send(text: string): void {
  if (text === 'refused' && accepted !== text) throw new Error('no price');
  sent.push(text);
}

interface Shown {
  disabled?: boolean;
  inert?: boolean;
  sentence?: boolean;
  pauseMs?: number;
  value?: string;
  send?(text: string): Promise<void>;
}

/**
 * `options` is spread last, so a test's own value or send replaces the defaults. The button stands
 * outside the inert part, so it can take the focus when the field can't.
 */
function Price({ disabled = false, inert = false, ...options }: Shown) {
  const typed = useTypedText({ value: '62.90', send, ...options });
  return (
    <>
      <div inert={inert}>
        <input disabled={disabled} {...typed} />
      </div>
      <button type="button">elsewhere</button>
    </>
  );
}

const find = (selector: string) => document.querySelector(selector) as HTMLInputElement;
const show = (price: Shown | null) => act(async () => root.render(price && <Price {...price} />));

async function type(text: string): Promise<void> {
  await show({});
  await act(async () => find('input').focus());
  await typeInto(find('input'), text);
}

beforeEach(() => {
  sent = [];
  accepted = '';
  warn.mock.resetCalls();
});

test('a text is sent when its field is left, and not when another window comes in front', async () => {
  await type('57');
  // The event comes without a move of the focus: document.activeElement is still the input, so
  // onBlur returns early.
  await act(async () => find('input').dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  assert.deepEqual(sent, []);
  await type('57.22');
  await act(async () => find('button').focus());
  assert.deepEqual(sent, ['57.22']);
});

test('a click reaches its aim before the page can move, and counts on what was typed', async () => {
  // An outcome holds what was sent by the time the button's click handler runs, and what
  // isTypingTaken answers there.
  const outcomes: [text: string, outcome: unknown][] = [
    ['57.22', [['57.22'], true]],
    ['refused', [[], false]],
  ];
  for (const [text, outcome] of outcomes) {
    await type(text);
    let counted: unknown;
    const button = find('button');
    button.onclick = () => {
      counted = [[...sent], isTypingTaken()];
    };
    // Focusing the button during the press blurs the field while something matches :active, so
    // settleWithClick waits for the click instead of sending at once.
    button.onmousedown = () => button.focus();
    const press = new MouseEvent('mousedown', { bubbles: true, buttons: 1 });
    await act(async () => button.dispatchEvent(press));
    assert.deepEqual(sent, []);
    await act(async () => button.click());
    assert.deepEqual(counted, outcome);
    // beforeEach doesn't run between the rounds of a loop.
    sent = [];
  }
  // After the refused round, isTypingTaken has put the cursor back into the field.
  assert.equal(document.activeElement, find('input'));
});

test('a press that becomes no click sends the text all the same', async () => {
  // The events that a page gets for a press on a disabled field, and for a drag.
  for (const end of ['pointerup', 'pointercancel']) {
    await type('57.22');
    const button = find('button');
    button.onmousedown = () => button.focus();
    await act(async () => button.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, buttons: 1 })));
    await act(async () => {
      button.dispatchEvent(new window.Event(end, { bubbles: true }));
      // The release handler sends from a timeout that was queued before this one, so the text is
      // out when this wait ends.
      await new Promise(resolve => setTimeout(resolve));
    });
    assert.deepEqual(sent, ['57.22'], end);
    sent = [];
    // Without this, the test browser would treat the button as pressed from now on.
    button.dispatchEvent(new MouseEvent('mouseup', { bubbles: true }));
  }
});

test('a refused text stays with its reason, until the user corrects it or takes it back', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const key = (name: string) =>
    act(async () => find('input').dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true })));
  const state = () => [find('input').value, find('input').title];
  const isTaken = () => act(async () => settleTyping());
  await show({ pauseMs: 500 });
  await act(async () => find('input').focus());
  await typeInto(find('input'), 'refused');
  await act(async () => t.mock.timers.tick(500));
  assert.deepEqual(state(), ['refused', 'no price']);
  // Leaving the field sends the refused text again. The same reason comes back, so text and title
  // stay.
  await act(async () => find('button').focus());
  assert.deepEqual(state(), ['refused', 'no price']);
  await type('57.22');
  await key('Enter');
  // `sent` is the array that a second send would push to, so this also shows that settleTyping
  // doesn't repeat what Enter has sent.
  assert.deepEqual([sent, await isTaken()], [['57.22'], true]);

  await type('refused');
  await key('Enter');
  assert.equal(await isTaken(), false);
  await key('Escape');
  assert.deepEqual([...state(), await isTaken()], ['62.90', '', true]);
});

test('a refused text is taken as soon as what it lacked is there', async () => {
  await type('refused');
  await act(async () => find('button').focus());
  assert.equal(await act(async () => isTypingTaken()), false);
  accepted = 'refused';
  // settleTyping sends refused texts again, and this time `send` takes it.
  assert.equal(await act(async () => isTypingTaken()), true);
  assert.deepEqual(sent, ['refused']);
});

test('a refused text gives way to a newer value, but not under the cursor', async () => {
  await type('refused');
  await show({ value: '70.00' });
  assert.equal(find('input').value, 'refused');
  // Leaving the field sends the text, and only now is it refused. With the cursor gone, the next
  // new value makes giveWay forget it.
  await act(async () => find('button').focus());
  await show({ value: '80.00' });
  assert.equal(find('input').value, '80.00');
});

test('a text that is on its way stays in its field, and its answer never replaces a newer text', async () => {
  const answers: PromiseWithResolvers<void>[] = [];
  const send = (text: string) => {
    sent.push(text);
    const answer = Promise.withResolvers<void>();
    answers.push(answer);
    return answer.promise;
  };
  const typeAndLeave = async (text: string) => {
    await act(async () => find('input').focus());
    await typeInto(find('input'), text);
    await act(async () => find('button').focus());
  };
  const state = () => [find('input').value, find('input').title];
  await show({ send });
  await typeAndLeave('5');
  // Nobody has to wait for it.
  assert.equal(await act(async () => isTypingTaken()), true);
  // This equals the record's value, yet it must be sent: '5' is still on its way and would
  // otherwise be what the record ends up with.
  await typeAndLeave('62.90');
  assert.deepEqual(sent, ['5', '62.90']);
  // A newer text has been sent since, so `follow` ignores this late refusal.
  await act(async () => answers[0]?.reject(new Error('late')));
  assert.deepEqual(state(), ['62.90', '']);
  await act(async () => answers[1]?.reject(new Error('too high')));
  assert.deepEqual(state(), ['62.90', 'too high']);
  await typeAndLeave('7');
  // The record already has the new value, but the field drops '7' and shows '7.00' only when the
  // answer resolves.
  await show({ send, value: '7.00' });
  await act(async () => answers[2]?.resolve());
  assert.deepEqual(state(), ['7.00', '']);
});

test('a page with a refused text is left only when the user agrees', async t => {
  const ask = t.mock.fn(async () => false);
  await type('refused');
  assert.equal(await act(() => mayLeaveTyping(ask)), false);
  assert.equal(find('input').value, 'refused');
  ask.mock.mockImplementation(async () => true);
  assert.equal(await act(() => mayLeaveTyping(ask)), true);
  assert.equal(find('input').value, '62.90');
  // Nothing is open any more, so this answers true without a question, and the count below stays
  // at 2.
  assert.equal(await mayLeaveTyping(ask), true);
  assert.equal(ask.mock.callCount(), 2);
});

test('a text that is cut off under the cursor is not taken for a finished one, and the user hears of it', async () => {
  // A disabled or inert field is cut off when it loses the focus, a removed one by the cleanup of
  // the layout effect.
  for (const closed of [{ disabled: true }, { inert: true }, null]) {
    await type('5');
    await show(closed);
    // The browser takes the cursor away.
    await act(async () => find('button')?.focus());
    // The cut-off text is no longer open, so settling must neither send it nor warn a second time.
    await act(async () => settleTyping());
    assert.deepEqual(sent, []);
    assert.equal(warn.mock.callCount(), 1, JSON.stringify(closed));
    warn.mock.resetCalls();
  }
});

test('a sentence may be pasted in several lines, cells may not', async () => {
  // For a sentence only a tab separates cells; otherwise a line break does too, so '59.9\r\n62.9'
  // is refused.
  const pastes: [text: string, sentence: boolean, taken: boolean][] = [
    ['加绒卫衣\r\n秋冬新款', true, true],
    ['加绒卫衣\t59.9', true, false],
    ['59.9\r\n62.9', false, false],
  ];
  for (const [text, sentence, taken] of pastes) {
    await show({ sentence });
    const paste = new window.Event('paste', { bubbles: true, cancelable: true });
    // A plain Event has no clipboardData, so the test puts one on it.
    Object.assign(paste, { clipboardData: { getData: () => text } });
    await act(async () => find('input').dispatchEvent(paste));
    assert.equal(paste.defaultPrevented, !taken, text);
  }
});
