/*
 * Tests the panel that checks the seller's tables against the template and upgrades them. Each
 * test supplies the answers to the template commands, and every other command gets an empty
 * object, which the connection card takes as nothing stored. Upgrades pass through a confirmation
 * dialog, so the tests click twice and look for buttons in the whole document. The fingerprint
 * links the two commands: an upgrade sends the one from the latest successful check.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { SETUP_REQUIRED_PHRASE } from '../../../contract/recognized-messages.ts';
import type { TemplateStatus } from '../../../contract/settings.ts';
import { fireWindowEvent } from '../../kit/window-events.ts';
import { FeishuTemplatePanel } from './feishu-template-panel.tsx';

// The dialog is rendered outside the test's own root, so it gets its theme here. Without motion it
// is gone soon after it closes, and the count of open dialogs can be checked.
ConfigProvider.config({
  holderRender: dialog => <ConfigProvider theme={{ token: { motion: false } }}>{dialog}</ConfigProvider>,
});

/** Answers the commands for the tables. The connection's card asks for other things. */
const answerWith = (invoke: (type: string, payload: { fingerprint: string }) => unknown) =>
  Object.assign(window, {
    listingApp: {
      invoke: async (type: string, payload: { fingerprint: string }) =>
        type.startsWith('template.') ? invoke(type, payload) : {},
    },
  });

const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * Rendering again into the same root keeps the panel's state, so a test can read while it is
 * collapsed and expand it later.
 */
const show = (expanded: boolean) =>
  act(async () => root.render(<FeishuTemplatePanel expanded={expanded} navigate={async () => true} />));
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 20)));
const shown = () => document.getElementById('root')?.textContent ?? '';
/**
 * Takes the last match in the document, because a dialog comes after the page and may have a
 * button with the same words.
 */
const button = (label: string) =>
  [...document.querySelectorAll('button')].findLast(({ textContent }) => textContent?.includes(label));
const click = async (label: string) => {
  await act(async () => button(label)?.click());
  await settle();
};

/**
 * By default the tables can be upgraded: compatible, not current, with one field to add. Tests
 * change only what they are about.
 */
const status = (change: Partial<TemplateStatus>): TemplateStatus => ({
  fingerprint: '1',
  compatible: true,
  current: false,
  version: '3',
  actions: [{ table: '店铺', field: '分组', explanation: '缺少此字段' }],
  ...change,
});

afterEach(() => act(async () => root.render(null)));

test('after an upgrade that failed, the next one sends what was read since; nothing is sent by itself', async () => {
  const failures = ['字段“分组”无法创建', '助手服务退出(代码 3)', '飞书没有响应'];
  const upgrades: unknown[] = [];
  // The number of the check is also its fingerprint, so the list of upgrades shows which check
  // each one relied on.
  let reads = 0;
  const invoke = async (type: string, payload: { fingerprint: string }) => {
    if (type === 'template.check') {
      reads += 1;
      // The third check is the one after the second upgrade. It fails in the same way as that
      // upgrade, which leaves the panel without a status.
      if (reads === 3) throw new Error('助手服务退出(代码 3)');
      return status({ fingerprint: String(reads) });
    }
    upgrades.push(payload.fingerprint);
    throw new Error(failures[upgrades.length - 1]);
  };
  answerWith(invoke);
  await show(true);

  await click('升级模板');
  await click('开始升级');
  assert.match(shown(), /字段“分组”无法创建/);
  assert.equal(document.querySelectorAll('.ant-modal-confirm').length, 0);

  // Nobody knows what this upgrade has done. The tables can't be read either, so there is nothing to upgrade.
  await click('升级模板');
  await click('开始升级');
  assert.match(shown(), /没有收到升级结果/);
  assert.ok(button('升级模板')?.disabled);

  await click('重新检查');
  await click('升级模板');
  await click('开始升级');
  // Check 1 precedes the first upgrade, check 2 follows its failure, check 3 fails, and check 4
  // comes from the button. Three entries also prove that no upgrade was repeated without a click.
  assert.deepEqual(upgrades, ['1', '2', '4']);
});

test('a read of the connection before never replaces what was read from the new one', async () => {
  const reads: PromiseWithResolvers<TemplateStatus>[] = [];
  const invoke = () => {
    reads.push(Promise.withResolvers());
    return reads.at(-1)?.promise;
  };
  answerWith(invoke);
  await show(false);
  // Starts a second read while the first is still pending. They are then answered in reverse
  // order, so the old connection has the last word unless its answer is dropped.
  await act(async () => fireWindowEvent('feishu-settings-changed'));
  await act(async () => reads[1]?.resolve(status({ current: true })));
  await act(async () => reads[0]?.resolve(status({})));
  assert.equal(shown(), '');
  await show(true);
  assert.match(shown(), /已是最新（版本 3）/);
});

test('a check that is never answered keeps nobody from the next one, nor from the upgrade', async () => {
  const lost = Promise.withResolvers();
  // The first check gets a promise that stays pending, and the second gets a status that allows
  // the upgrade.
  const answers = [lost.promise, status({})];
  answerWith(async () => answers.shift());
  await show(true);
  assert.ok(button('升级模板')?.disabled);
  await click('重新检查');
  assert.ok(!button('升级模板')?.disabled);
  // Ends the wait for it.
  lost.resolve({});
});

test('without a connection there is nothing to check, and its form is open', async () => {
  answerWith(async () => Promise.reject(new Error(SETUP_REQUIRED_PHRASE)));
  await show(true);
  assert.match(shown(), /还没有连接飞书表格/);
  // The missing connection is shown as a state of its own and not as an error. The save button
  // proves that the connection form has opened.
  assert.equal(document.querySelector('.ant-alert'), null);
  assert.ok(button('保存设置'));
});

test('one item that the upgrade can’t settle keeps it disabled', async () => {
  const blocking = [{ table: '任务', field: '价格', explanation: '请改为数字' }];
  answerWith(async () => status({ blocking, compatible: false }));
  await show(true);
  const rows = [...document.querySelectorAll('tbody tr')].map(row => row.textContent);
  // The blocking item comes first, although the default action is still listed and could be
  // upgraded.
  assert.deepEqual(rows, ['任务价格需处理请改为数字', '店铺分组可自动升级缺少此字段']);
  assert.ok(button('升级模板')?.disabled);
});
