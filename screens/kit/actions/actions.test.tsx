/*
 * Drives the action buttons, dialogs, confirmations and the feedback banner in a real React root,
 * and checks what the seller would notice: busy labels, keyboard focus, messages and open dialogs.
 * Some tests also read the shared store of action records, by key. Promises that the test resolves
 * itself hold an action open for as long as needed. After the work ends, `settle` must run before
 * the outcome can be checked.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act, type ReactNode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { dropOpenText, noteOpenText, settleTyping } from '../unsaved-texts.ts';
import { getActionRecord, runTrackedAction } from './action-records.ts';
import { ActionButton, ActionFeedbackBanner, ActionModal, ask, setActionPage } from './index.ts';

const root = createRoot(document.getElementById('root') as HTMLElement);
const show = (node: ReactNode) => act(async () => root.render(node));
/**
 * A run ends in a timer of 0 ms, not in the promise callback itself. Waiting 5 ms inside `act`
 * lets that timer fire and React draw the result.
 */
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 5)));
// Confirmations are drawn outside the test's own tree, so motion is turned off for them here. A
// closed dialog can then leave the document without waiting for an animation.
ConfigProvider.config({
  holderRender: dialog => <ConfigProvider theme={{ token: { motion: false } }}>{dialog}</ConfigProvider>,
});
const button = () => document.querySelector('button') as HTMLButtonElement;

// Unmounts the tree, so that the next test finds none of its buttons. The action records aren't
// cleared by this.
afterEach(() => show(null));

test('a button is busy while the promise of its handler is open, and keeps the keyboard focus', async () => {
  const work = Promise.withResolvers<void>();
  let started = 0;
  const save = () => {
    started += 1;
    return work.promise;
  };
  await show(<ActionButton onClick={save}>保存</ActionButton>);
  button().focus();
  await act(async () => button().click());
  assert.ok(button().disabled);
  assert.equal(button().textContent, '保存 · 处理中');
  // Clicks while the first run is open. The handler must not start again, so `started` stays at 1.
  await act(async () => button().click());
  assert.equal(started, 1);
  await act(async () => work.resolve());
  await settle();
  assert.ok(!button().disabled);
  assert.equal(document.activeElement, button());
});

test('a button follows the run that it started, not that of its namesake in another card', async () => {
  // Three promises, one for each click below in the order of the clicks, whichever button is
  // pressed.
  const runs = [0, 1, 2].map(() => Promise.withResolvers<void>());
  let started = 0;
  const retry = () => runs[started++]?.promise;
  await show(
    <>
      <ActionButton onClick={retry}>重试</ActionButton>
      <ActionButton onClick={retry}>重试</ActionButton>
    </>,
  );
  const buttons = () => [...document.querySelectorAll('button')];
  const busy = () => buttons().map(({ disabled }) => disabled);
  const click = (index: number) => act(async () => buttons()[index]?.click());
  const end = async (run: number) => {
    runs[run]?.resolve();
    await settle();
  };
  await click(0);
  assert.deepEqual(busy(), [true, false]);
  await end(0);
  await click(1);
  assert.deepEqual(busy(), [false, true]);
  // The first button starts run 2 while run 1 of the second is still open. Ending run 1 must free
  // the second button alone, though both have the same label.
  await click(0);
  await end(1);
  assert.deepEqual(busy(), [true, false]);
  await end(2);
  assert.deepEqual(busy(), [false, false]);
});

test('a button that its page disables meanwhile has the focus back, unless it had lost it before', async () => {
  const page = (disabled: boolean) => (
    <>
      <ActionButton autoFocus disabled={disabled}>
        检查
      </ActionButton>
      <ActionButton disabled={disabled}>保存</ActionButton>
    </>
  );
  const buttons = () => document.querySelectorAll('button');
  await show(page(false));
  // Both buttons are focused and clicked in turn, so the second one holds the focus at the end.
  // The first had lost it before the page disabled them and must not get it back.
  for (const control of buttons()) {
    control.focus();
    await act(async () => control.click());
  }
  await show(page(true));
  assert.equal(document.activeElement, document.body);
  await show(page(false));
  assert.equal(document.activeElement, buttons()[1]);
});

test('a dialog answers for the refused texts in it, and leaves alone those of the page', async t => {
  // Counts how often the dialog accepts its OK button.
  const done = t.mock.fn();
  // Puts a field with a refused text into the given element and registers it as open. `forget`
  // takes the registration away again, but leaves the field in the document.
  const refuse = (around: Element) => {
    const field = around.appendChild(document.createElement('input'));
    const forget = () => dropOpenText(field);
    noteOpenText({ field, refusal: '金额有误', settle() {}, forget, hideToast() {} });
    return { field, forget };
  };
  const dialog = (
    <ActionModal open title="定时" onOk={done} transitionName="" maskTransitionName="">
      <section />
    </ActionModal>
  );
  // Footer button 0 cancels and button 1 accepts. Focus, mousedown and click are sent in the order
  // of a real press, since moving the focus is part of leaving a field.
  const press = (index: number) =>
    act(async () => {
      const button = document.querySelectorAll<HTMLElement>('.ant-modal-footer button')[index];
      button?.focus();
      button?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
      button?.click();
    });
  // This refusal lies outside the dialog, so the first press of OK still goes through.
  const ofPage = refuse(document.body);
  await show(dialog);
  await press(1);
  assert.equal(done.mock.callCount(), 1);

  // Now a refusal lies inside the dialog. OK isn't counted a second time, and the focus moves to
  // the refused field.
  const own = refuse(document.querySelector('.ant-modal section') as Element);
  await press(1);
  assert.deepEqual([done.mock.callCount(), document.activeElement === own.field], [1, true]);
  // Cancels.
  await press(0);
  await press(1);
  assert.equal(done.mock.callCount(), 2);
  // After cancelling, the dialog's own refusal no longer stops OK, yet the one on the page still
  // makes `settleTyping` false. It turns true only once that is forgotten too.
  assert.equal(settleTyping(), false);
  ofPage.forget();
  assert.equal(settleTyping(), true);
  ofPage.field.remove();
});

test('the second half of a double click presses no other button', async () => {
  const presses: string[] = [];
  const button = (name: string) => (
    <ActionButton onClick={() => void presses.push(name)}>{name}</ActionButton>
  );
  await show([button('采用'), button('生成')].map((node, key) => <div key={key}>{node}</div>));
  const buttons = document.querySelectorAll('button');
  // Each pair is a button index and the click's `detail`, which is 2 for the second half of a
  // double click. The pair `[1, 2]` is ignored after a press of button 0, but counts after a press
  // of button 1. That leaves 采用, 生成, 生成.
  for (const [index, detail] of [
    [0, 1],
    [1, 2],
    [1, 1],
    [1, 2],
  ] as const)
    await act(async () => buttons[index]?.dispatchEvent(new MouseEvent('click', { detail, bubbles: true })));
  assert.deepEqual(presses, ['采用', '生成', '生成']);
});

test('the banner tells a failure from an outcome that nobody knows, and leaves with the page', async () => {
  // The third value is the text expected in the banner when it differs from the raw message;
  // otherwise the raw message itself is expected. Doubtful outcomes are warnings, and plain
  // failures are errors.
  const cases: [failure: string, alert: string, told?: string][] = [
    ['标题太长', '.ant-alert-error'],
    ['提交超时', '.ant-alert-warning'],
    ['助手服务退出(代码 1)', '.ant-alert-warning', '软件中断过一次'],
  ];
  setActionPage('tasks');
  for (const [failure, alert, told = failure] of cases) {
    await show(
      <>
        <ActionButton onClick={() => Promise.reject(new Error(failure))}>上架</ActionButton>
        <ActionFeedbackBanner />
      </>,
    );
    await act(async () => button().click());
    await settle();
    assert.match(document.querySelector(alert)?.textContent ?? '', new RegExp(`上架${told}`));
  }
  // Leaving the page dismisses the records for good, so coming back to it doesn't bring the old
  // banner up again.
  await act(async () => setActionPage('runs'));
  await act(async () => setActionPage('tasks'));
  assert.equal(document.querySelector('.ant-alert'), null);
});

test('a click that starts no work leaves nothing behind', async () => {
  await show(
    <>
      <ActionButton onClick={() => 1}>展开</ActionButton>
      <ActionFeedbackBanner />
    </>,
  );
  await act(async () => button().click());
  await settle();
  // The handler returned a plain value, so the run never became async and its record is deleted
  // when it ends. The caller of `runTrackedAction` still gets the value, as the 7 below shows.
  assert.equal(getActionRecord('page|||展开'), undefined);
  assert.equal(document.querySelector('.ant-alert'), null);
  assert.equal(await runTrackedAction('sync', '计算', () => 7), 7);
});

test('an action started again keeps its control busy until every run has ended', async () => {
  const runs = [Promise.withResolvers(), Promise.withResolvers()];
  // Both runs share a key and are open together, so starting the second doesn't remove the record
  // of the first.
  const results = runs.map(run => runTrackedAction('again', '删除', () => run.promise));
  runs[1]?.resolve('second');
  assert.equal(await results[1], 'second');
  // Run 1 has ended, but the lookup prefers a run that is still open and finds run 0. After that
  // one fails too, the lookup gives an ended record.
  assert.ok(getActionRecord('again')?.running);
  runs[0]?.reject(new Error('第一条失败'));
  await assert.rejects(results[0] ?? Promise.resolve(), /第一条失败/);
  assert.ok(!getActionRecord('again')?.running);
});

test('a confirmation stays open when its work fails, and closes when it succeeds', async () => {
  // The first press of OK takes the failing outcome and the second takes the successful one, in
  // the same dialog.
  const outcomes = [() => Promise.reject(new Error('删除失败')), () => Promise.resolve()];
  await act(async () => {
    ActionModal.confirm({ title: '删除草稿？', onOk: () => outcomes.shift()?.() });
  });
  await settle();
  const ok = () =>
    document.querySelector('.ant-modal-confirm-btns [data-ui-role="primary"]') as HTMLButtonElement;
  await act(async () => ok().click());
  await settle();
  // A confirmation's record is found by its title. The failure is recorded there while the OK
  // button stays in the document for another try.
  assert.equal(getActionRecord('confirm|删除草稿？')?.status, 'failed');
  assert.ok(ok());
  await act(async () => ok().click());
  await settle();
  assert.equal(ok(), null);
});

test('after an agreement that takes its button away, the seller goes on in the same part of the page', async () => {
  function Page() {
    const [isOpen, setOpen] = useState(true);
    const question = { title: '重发请求？', content: '', okText: '重发', cancelText: '不重发' };
    // Agreement closes the part that holds the button, so the focus can't return to where it was
    // before the question.
    const settle = () => void ask(question).then(agreed => setOpen(!agreed));
    return <section>{isOpen && <ActionButton onClick={settle}>处理</ActionButton>}</section>;
  }
  await show(<Page />);
  button().focus();
  await act(async () => button().click());
  await settle();
  const agree = document.querySelector<HTMLElement>('.ant-modal-confirm-btns [data-ui-role="primary"]');
  await act(async () => agree?.click());
  await settle();
  assert.equal(document.querySelector('#root button'), null);
  // The section is what remains around the removed button. It must take the focus, which would
  // otherwise fall back to the body.
  assert.equal(document.activeElement, document.querySelector('#root section'));
});
