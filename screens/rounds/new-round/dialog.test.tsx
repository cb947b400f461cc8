/*
 * Mounts the real dialog against a stubbed host and checks what the seller reads and can click
 * before anything is generated. The open helper puts a fake invoke on window, renders into a fresh
 * root and waits in act for the first reads; the tests then type a link count and look at the cost
 * line and the 生成 button. One root variable is shared, so a dialog has to be unmounted before the
 * next is opened.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { BUILTIN_IMAGE_PROFILE } from '../../../contract/images/channels.ts';
import type { RoundSource } from '../../../contract/rounds/source.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { MultiLinkGenerateDialog } from './dialog.tsx';

const SOURCE: RoundSource = {
  blockers: [],
  source_digest: 'd',
  confirmation_required: false,
  store_record_ids: ['s1'],
  title: '陶瓷马克杯',
  product_code: 'SP-0001',
  description: '',
  selling_points: [],
  extraction: { status: 'completed', error: '', can_reextract: false },
  images: [],
  skus: [{ id: 'k1', code: 'MK-01', value1: '奶白', value2: '', price: 39.9, stock: 5 }],
};

let root: Root | undefined;
afterEach(() => act(async () => root?.unmount()));

async function open({
  source = {},
  has_key = true,
  image_simulation = false,
  channelFails = false,
}): Promise<void> {
  // Answers by type first, then by action. With no earlier rounds the only store counts as free
  // and gets ticked, so the button depends on the source and the payer alone.
  const invoke = async (type: string, { action }: { action?: string } = {}) => {
    if (type === 'app.info') return { image_simulation };
    if (type === 'sop.image_profiles') {
      if (channelFails) throw new Error('磁盘已满');
      return [{ id: BUILTIN_IMAGE_PROFILE, has_key }];
    }
    return action === 'v2_round_list' ? { rounds: [] } : { ...SOURCE, ...source };
  };
  Object.assign(window, { listingApp: { invoke } });
  root = createRoot(document.getElementById('root') as HTMLElement);
  const taskStores = [{ store_record_id: 's1', store_name: '暖屿', code: 'ST01', published: false }];
  await act(async () =>
    root?.render(
      <MultiLinkGenerateDialog
        parentRecordId="p"
        taskStores={taskStores}
        onClose={() => {}}
        toPublish={() => {}}
      />,
    ),
  );
}

const text = (selector: string) => document.querySelector(selector)?.textContent ?? '';
/**
 * A button that isn't found gives undefined, which counts as not ready.
 */
const canGenerate = () =>
  document.querySelector<HTMLButtonElement>('[data-action-label=生成]')?.disabled === false;

test('before the click, the seller reads what will be made and who pays', async () => {
  // Three links cost 30 images, ten for each. Blockers close the button but leave the cost
  // readable.
  const cases: [Parameters<typeof open>[0], cost: RegExp, canGenerate: boolean][] = [
    [{}, /^3 个链接 · 30 张主图由软件自带的密钥付费 · 约 10 分钟$/, true],
    [{ image_simulation: true }, /30 张主图.*不收费/, true],
    [{ has_key: false }, /^3 个链接软件自带的图片渠道还没有密钥，只生成标题和SKU文案/, true],
    [{ channelFails: true }, /还不知道谁付费/, false],
    [{ source: { blockers: ['主图', '价格'] } }, /3 个链接/, false],
  ];
  for (const [surroundings, cost, expected] of cases) {
    await open(surroundings);
    await typeInto(document.getElementById('round-links') as HTMLInputElement, '3');
    assert.match(text('.round-cost'), cost);
    assert.equal(canGenerate(), expected);
    // The next case calls createRoot on the same element.
    await act(async () => root?.unmount());
  }
});

test('a number that is too large is corrected before the seller reads its cost', async () => {
  await open({});
  const field = document.getElementById('round-links') as HTMLInputElement;
  await typeInto(field, '25');
  assert.equal(field.value, '10');
  assert.match(text('.round-cost'), /^10 个链接 · 100 张主图/);
  // The next key replaces it.
  await act(async () => {
    field.blur();
    field.focus();
  });
  // 0 to 2 spans both digits of "10".
  assert.deepEqual([field.selectionStart, field.selectionEnd], [0, 2]);
});
