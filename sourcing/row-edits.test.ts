/*
 * Runs edits through `applyRows` on small invented offers and checks the rows that come back, or
 * the message of the refusal. Most expectations are compared as one line of text, in which `shown`
 * writes the cost, shipping fee, multiplier and price of each row still sold. The fixed tests
 * cover typed prices, repeated SKUs, undo and packs. The long one makes random edits and keeps its
 * own record of typed prices beside the preview, so that each price can be checked against it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PreviewPatch, RowBatch, RowEdit, SourcingPreview } from '../contract/sourcing/preview.ts';
import { calculate } from '../skus/tables/sop-source-skus/index.ts';
import { prepare } from './new-offer.ts';
import { revise } from './offer-edits.ts';
import { applyRows } from './row-edits.ts';
import { numericMeaning } from './spec-texts.ts';
import { sampleOffer, sampleSku } from './test-offers.ts';

/**
 * Row keys keep the offer's first texts: a row renamed to 酒红 is still found under `RED`. The
 * ending `:1` also names the pack of one once packs are offered.
 */
const RED = '红色-500ml:1';
const WHITE = '白色-5个装:1';
/**
 * With a multiplier of 2, the rows of `preview` start at (10+2)×2 = 24 and (4+2)×2 = 12.
 */
const SETTINGS = { multiplier: 2, image_mode: 'product' } as const;

test('edits of rows: what the seller reads then', () => {
  // One typed price (20 instead of 24) beside a calculated one, so that each case shows what an
  // edit does to both kinds.
  const typed = applyRows(preview(), { row_updates: [{ row_key: RED, price: 20 }] });
  const batch = (fields: Partial<RowBatch>): PreviewPatch => ({
    batch: { operation: 'batch', row_keys: [RED, WHITE], ...fields },
  });
  const edit = (fields: RowEdit): PreviewPatch => ({ row_updates: [{ row_key: RED, ...fields }] });
  // A multiplier sent for a single row with a typed price is refused unless `replace_manual_price`
  // is set, while a batch goes through and leaves that price at 20. `$&` has to arrive as plain
  // text, not as a replacement pattern.
  const cases: [PreviewPatch, outcome: string | RegExp][] = [
    [edit({ multiplier: 3 }), /手填/],
    [edit({ multiplier: 3, replace_manual_price: true }), '红色/500ml 10+2 x3 = 36；白色/5个装 4+2 x2 = 12'],
    [edit({ multiplier: 2, replace_manual_price: true }), '红色/500ml 10+2 x2 = 24；白色/5个装 4+2 x2 = 12'],
    [edit({ cost: '10.00', value1: ' 酒 红 ' }), '酒 红/500ml 10+2 x2 = 20!；白色/5个装 4+2 x2 = 12'],
    [edit({ price: 12.5 }), '红色/500ml 10+2 x2 = 12.5!；白色/5个装 4+2 x2 = 12'],
    [batch({ multiplier: 3 }), '红色/500ml 10+2 x3 = 20!；白色/5个装 4+2 x3 = 18'],
    [batch({ price: 9, stock: 7 }), '红色/500ml 10+2 x2 = 9!；白色/5个装 4+2 x2 = 9!'],
    [
      batch({ multiplier: 1.5, find: '色', replace: '$&', replace_manual_price: true }),
      '红$&/500ml 10+2 x1.5 = 18；白$&/5个装 4+2 x1.5 = 9',
    ],
    // The page leaves out what the seller leaves empty.
    [batch({ find: '色' }), '红/500ml 10+2 x2 = 20!；白/5个装 4+2 x2 = 12'],
    [batch({ find: '500ml', replace: '300ml' }), '“500ml”里的数字或单位会改变，请在表里直接修改'],
    [batch({ find: '装', replace: '' }), /“5个装”/],
    [batch({ operation: 'replace' }), '查找文本不能为空'],
    [batch({ operation: 'replace', find: '红', levels: [2 as 1] }), /哪个规格/],
    [batch({ operation: 'multiplier' }), '请填写加价系数'],
    [batch({ operation: 'constructor' as 'stock' }), '批量操作类型无效'],
    [batch({ row_keys: ['__proto__'], stock: 1 }), '批量操作行无效'],
    [batch({ row_keys: [], stock: 1 }), '批量操作行无效'],
    [
      {
        row_updates: [
          { row_key: WHITE, cost: 1 },
          { row_key: '红色-500ml:3', cost: 1 },
        ],
      },
      '批量操作行无效',
    ],
    [batch({ operation: 'undo' }), '没有可撤销的批量操作'],
    ...['１２', '12.50 ', '1e3', Number.NaN, -1, '1.1234567', [5]].map((cost): [PreviewPatch, RegExp] => [
      edit({ cost }),
      /^成本“.*”有误/,
    ]),
    ...[0, 1.234, 1.1234567, null, 10_000_000].map((price): [PreviewPatch, RegExp] => [
      edit({ price }),
      /价|金额/,
    ]),
    ...['5', -1, 1.5, null].map((stock): [PreviewPatch, string] => [edit({ stock }), '库存必须为非负整数']),
  ];
  for (const [patch, outcome] of cases) {
    const told = JSON.stringify(patch);
    // The equals sign tells expected rows from an expected refusal, so no refusal listed as a
    // string may contain one. A string must equal the whole message; a pattern only has to match
    // it.
    if (typeof outcome === 'string' && outcome.includes('='))
      assert.equal(shown(applyRows(typed, patch)), outcome, told);
    else assert.throws(() => applyRows(typed, patch), { message: outcome }, told);
  }
});

test('a replacement may not make two SKUs the same, but may mend them one by one', () => {
  // These SKUs have ids, so their row keys are `0:1`, `1:1` and so on, not made of texts.
  const skus = ['大红', '红', '大蓝', '大蓝'].map((name, index) =>
    sampleSku([name], { id: `${index}`, price: 1 }),
  );
  const replace = (of: SourcingPreview, row_keys: string[], find: string, text: string) =>
    applyRows(of, { batch: { operation: 'replace', row_keys, find, replace: text } });
  const distinct = prepare(sampleOffer({ skus: skus.slice(0, 3) }), SETTINGS);
  // Without 大, the first SKU would read 红 like the second.
  assert.throws(() => replace(distinct, ['0:1'], '大', ''), { message: '规格一和规格二组合重复，不能生成' });
  // 大蓝 is in this offer four times. Changing one row leaves others the same, which is reported in
  // `errors` instead of thrown.
  const repeated = prepare(sampleOffer({ skus: [...skus, ...skus.slice(2)] }), SETTINGS);
  assert.match(replace(repeated, ['3:1'], '蓝', '绿').errors.join(), /重复/);
});

test('all rows can be taken out, and come back with one step', () => {
  const none = applyRows(preview(), { batch: { operation: 'exclude', row_keys: [RED, WHITE, RED] } });
  // `RED` was named twice, yet the undo step counts two rows.
  assert.deepEqual([shown(none), none.errors.at(-1), none.undo?.count], ['', '请至少保留一个SKU', 2]);
  const edited = applyRows(none, { row_updates: [{ row_key: RED, stock: 3 }] });
  // Undo goes back to the state before the batch, so the stock typed after it is gone as well.
  assert.deepEqual(applyRows(edited, { batch: { operation: 'undo', row_keys: [] } }), preview());
});

test('what is changed before packs are offered holds for them, too', () => {
  const single = applyRows(preview(), {
    row_updates: [{ row_key: RED, cost: 11, multiplier: 3, stock: 20, value1: '酒红' }],
    batch: { operation: 'exclude', row_keys: [WHITE] },
  });
  const packs = revise(single, { bundle: true, bundle_quantities: [1, 3] });
  // The cost grows with the pack, the shipping fee is charged once: (11×3+2)×3 = 105.
  assert.equal(shown(packs), '酒红/500ml 1件装 11+2 x3 = 39；酒红/500ml 3件装 33+2 x3 = 105');
  // From now on, each pack has its own price. Only what a piece costs is the same for all.
  const cheaper = applyRows(packs, { row_updates: [{ row_key: RED, cost: 12, multiplier: 1 }] });
  // The new cost reaches the pack of three as 36, but its multiplier stays 3: (36+2)×3 = 114.
  assert.equal(shown(cheaper), '酒红/500ml 1件装 12+2 x1 = 14；酒红/500ml 3件装 36+2 x3 = 114');
});

test('whatever the seller does, each price is the typed one or follows from what its row shows', () => {
  for (let seed = 1; seed <= 20; seed++) {
    const random = randomNumbers(seed);
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    let now = preview();
    let typed = new Map<string, unknown>();
    // What an undo must lead back to: the preview and the typed prices just before the last
    // accepted batch.
    let before = { now, typed };
    const steps: string[] = [];
    for (let step = 0; step < 60; step++) {
      const keys = now.expanded_skus.map(({ row_key }) => row_key).filter(() => random() < 0.5);
      const operation = pick(['price', 'multiplier', 'shipping_fee', 'stock', 'exclude', 'include'] as const);
      const change = { value: pick([0, 1, 2, 2.5, '3.10', 'x']), replace_manual_price: random() < 0.5 };
      const patch: PreviewPatch = pick([
        { batch: { operation, row_keys: keys, ...change } },
        { row_updates: keys.map(row_key => ({ row_key, operation, ...change })) },
        { batch: { operation: 'undo', row_keys: [] } },
        { bundle: random() < 0.7, bundle_quantities: pick([[1, 3, 5], [3], [1, 2]]) },
        structuredClone(now),
      ]);
      steps.push(JSON.stringify(patch).slice(0, 200));
      const told = `seed ${seed}: ${steps.slice(-5).join('\n')}`;
      const untouched = structuredClone(now);
      let next = now;
      try {
        next = applyRows(now, patch);
      } catch (error) {
        // A refusal must speak Chinese to the seller. A `TypeError` from a bug would fail here, as
        // its text starts differently.
        assert.match(String(error), /^Error: [\u4e00-\u9fa5“]/, told);
      }
      // The patch may not change the preview it was given, even when refused, as `before` still
      // holds earlier ones.
      assert.deepEqual(now, untouched, told);
      if (next === now) continue;

      if (patch.batch?.operation === 'undo') {
        assert.deepEqual(next.row_overrides, before.now.row_overrides, told);
        typed = before.typed;
      } else {
        if (patch.batch) before = { now, typed };
        // Copied, because `before` may hold the same map.
        typed = new Map(typed);
        if (patch.batch || patch.row_updates)
          for (const key of keys) {
            if (operation === 'price') typed.set(key, Number(change.value));
            else if (change.replace_manual_price && ['multiplier', 'shipping_fee'].includes(operation))
              typed.delete(key);
          }
      }
      now = next;
      // Excluded rows are checked, too. Typed prices of packs not offered just now stay in the map
      // and must hold again when those packs return.
      for (const { row_key, price, cost, shipping_fee, multiplier } of now.expanded_skus)
        assert.equal(price, typed.get(row_key) ?? calculate(cost, shipping_fee, multiplier), told);
    }
  }
});

test('numbers of a text keep their units', () => {
  // Spaces are dropped, a full-width digit stays as written, and a text without digits gives an
  // empty string.
  const cases = { '500ml 2瓶': '500ml|2瓶', '5 个 装': '5个', '1.5L×３': '1.5L×|３', 红色: '' };
  for (const [text, meaning] of Object.entries(cases)) assert.equal(numericMeaning(text), meaning);
});

function preview(): SourcingPreview {
  const skus = [sampleSku(['红色', '500ml'], { price: 10 }), sampleSku(['白色', '5个装'], { price: 4 })];
  return prepare(sampleOffer({ skus, shipping_fee: 2 }), SETTINGS, 'record');
}

/** The rows that are sold. A typed price has an exclamation mark. */
function shown({ expanded_skus }: SourcingPreview): string {
  return expanded_skus
    .filter(({ excluded }) => !excluded)
    .map(row => {
      const texts = `${row.value1}/${row.value2}`;
      const price = `${row.price}${row.manual_price ? '!' : ''}`;
      return `${texts} ${row.cost}+${row.shipping_fee} x${row.multiplier} = ${price}`;
    })
    .join('；');
}

/**
 * The same seed gives the same series, so a failing run can be repeated. The seed may not be 0,
 * which would yield only zeros. Results stay below 1, so `pick` never reads past the end of its
 * list.
 */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
