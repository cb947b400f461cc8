/*
 * Checks that `prepare` takes over the live values of each SKU, or refuses the whole refresh when
 * one can't be matched. `sourceTable` and `liveTable` build new objects on each call, so a test
 * can change them in place. Both describe the same two SKUs of SPU A; only the first is already
 * bound to a record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LiveTable, SourceSnapshot } from '../../contract/skus/source-tables.ts';
import { prepare } from './sop-source-refresh.ts';

test('moved costs arrive, and every SKU keeps its identity', () => {
  const snapshot = sourceTable();
  const live = liveTable();
  // Records are matched by SKU code, not by position. After this, the record of A-1 is
  // `live.records[1]`.
  live.records.reverse();
  // `prepare` must work on a copy, so the given snapshot is compared with this one afterwards.
  const before = structuredClone(snapshot);

  const proposal = prepare(snapshot, live);

  assert.deepEqual(snapshot, before);
  const [first, second] = proposal.snapshot.skus;
  // The old cost 3 becomes null although the live cost is 3.5, because the new one stays in
  // `fields`. The old suggested price 8.8 goes too: the column exists, but the record has no value
  // in it.
  assert.deepEqual(first, {
    ...snapshot.skus[0],
    identity_key: 'rec1',
    fields: live.records[1]?.fields,
    cost_display_yuan: null,
    freight: 2,
    suggested_price: null,
    stock: null,
  });
  // It had no record yet.
  assert.equal(second?.identity_key, 'A-2');
  assert.equal(second?.source_record_id, 'rec2');
  assert.deepEqual(
    proposal.matched.map(({ sku, record_id, cost, freight }) => [sku, record_id, cost, freight]),
    [
      ['A-1', 'rec1', 3.5, 2],
      ['A-2', 'rec2', 6.5, null],
    ],
  );
  // A-2 has no freight, yet the field is proposed: the column list decides, not the values.
  assert.deepEqual(proposal.proposed_mapping, {
    cost_field: 'fields.整份成本元',
    freight_field: 'fields.快递费成本元',
  });
  assert.equal(proposal.snapshot.refreshed_at, live.source.read_at);
  assert.deepEqual(proposal.snapshot.source_schema?.[0], { id: 'fld1', name: 'SKU编号', type: 1 });

  // Now the SKU has a record, but its identity stays.
  live.fields = live.fields.filter(field => field.field_name !== '整份成本元');
  // Refreshes the result of the first refresh. A-2 now has the record id rec2, which would become
  // its identity if the stored `identity_key` didn't come first.
  const next = prepare(proposal.snapshot, live);
  assert.equal(next.snapshot.skus[1]?.identity_key, 'A-2');
  assert.deepEqual(next.proposed_mapping, { freight_field: 'fields.快递费成本元' });
});

test('what the live table has no column for any more is missing, not as it was', () => {
  const live = liveTable();
  live.fields = live.fields.filter(({ field_name }) => !/快递费|售价/.test(field_name));
  for (const { fields } of live.records) {
    // Plays a renamed column: the freight 2 is still in the record, but under a name that
    // `prepare` doesn't look for.
    fields.运费 = 2;
    delete fields.快递费成本元;
  }
  const { spus, skus, ...addresses } = sourceTable();
  // Old values that must not survive. Keeping the 9 would price a SKU with a freight that the live
  // table no longer states.
  const known = skus.map(sku => ({ ...sku, freight: 9, stock: 20 }));
  const { snapshot, proposed_mapping } = prepare({ ...addresses, spus, skus: known }, live);
  for (const { freight, suggested_price, stock } of snapshot.skus)
    assert.deepEqual(
      { freight, suggested_price, stock },
      { freight: null, suggested_price: null, stock: null },
    );
  assert.deepEqual(proposed_mapping, { cost_field: 'fields.整份成本元' });
});

test('a table that was read in part, or another table, is refused', () => {
  const incomplete = '未取得完整来源字段与记录；旧快照未更新';
  const another = '来源身份变化，旧快照未更新';
  const { source } = liveTable();
  // The text 'true' isn't enough, since only the boolean counts as a complete read.
  const reads: [object, message: string][] = [
    [{ complete: false }, incomplete],
    [{ complete: 'true' }, incomplete],
    [{ records: undefined }, incomplete],
    [{ fields: undefined }, incomplete],
    [{ source: { ...source, base: 'other' } }, another],
    [{ source: { ...source, table_id: 'tblOther' } }, another],
  ];
  for (const [change, message] of reads) {
    assert.throws(() => prepare(sourceTable(), { ...liveTable(), ...change }), { message });
  }
  // An address that isn't a URL parses to null, so it counts as another table and doesn't crash.
  assert.throws(() => prepare({ ...sourceTable(), sku_source_url: '来源表' }, liveTable()), {
    message: another,
  });
});

test('all SKUs that are not found without doubt are named at once', () => {
  const live = liveTable();
  const [first] = live.records;
  assert.ok(first);
  // Leaves two records with the code A-1 and none with A-2, so one message must carry both
  // problems.
  live.records = [first, { ...first, record_id: 'rec3' }];
  assert.throws(() => prepare(sourceTable(), live), /A-1：来源记录重复；A-2：来源中已没有这条记录$/);
});

test('a record that is no longer the same SKU is refused', () => {
  // The first case fails against the stored id rec1, the next three against the linked SPU or the
  // texts. In the last, A-2 has no stored id to compare, but rec1 is already taken by A-1.
  const changes: [sku: string, change: object, values?: object][] = [
    ['A-1', { record_id: 'rec9' }],
    ['A-1', {}, { 关联商品: [{ text: 'B' }] }],
    ['A-1', {}, { 规格名称: '10个装' }],
    ['A-1', {}, { 规格说明: '750ml' }],
    // The record of the other SKU.
    ['A-2', { record_id: 'rec1' }],
  ];
  for (const [sku, change, values] of changes) {
    const live = liveTable();
    live.records = live.records.map(record =>
      record.fields.SKU编号 === sku
        ? { ...record, ...change, fields: { ...record.fields, ...values } }
        : record,
    );
    // The whole message is compared, so the SKU that wasn't changed must not be named.
    assert.throws(() => prepare(sourceTable(), live), {
      message: `来源与快照对不上，旧快照未更新，请先核对来源表：${sku}：来源记录、所属SPU或原规格不一致`,
    });
  }
});

function sourceTable(): SourceSnapshot {
  // The spaces around 500ml are trimmed before the texts are compared.
  const sku = {
    spu: 'A',
    source_specification_description: ' 500ml ',
    cost_display_yuan: 3,
    suggested_price: 8.8,
    fields: { 备注: '旧' },
  };
  // The base in the path and the `table` parameter must fit `source` of the live table; `view`
  // plays no part.
  return {
    sku_source_url: 'https://example.feishu.cn/base/bascn1?table=tbl1&view=vew1',
    spu_source_url: 'https://example.feishu.cn/base/bascn1?table=tbl2',
    spus: [{ code: 'A', linked_sku_codes: ['A-1', 'A-2'] }],
    skus: [
      { ...sku, code: 'A-1', source_record_id: 'rec1', source_specification_name: '5个装' },
      { ...sku, code: 'A-2', source_record_id: null, source_specification_name: '20个装' },
    ],
  };
}

/**
 * The cells come in several shapes: the pieces '5' and '00ml' join to 500ml, and a link with the
 * texts B and A still belongs to SPU A.
 */
function liveTable(): LiveTable {
  return {
    complete: true,
    fields: [
      'SKU编号',
      '规格名称',
      '规格说明',
      '关联商品',
      '整份成本元',
      '快递费成本元',
      '源表建议售价元',
    ].map((field_name, index) => ({ field_id: `fld${index + 1}`, field_name, type: 1 })),
    records: [
      {
        record_id: 'rec1',
        fields: {
          SKU编号: 'A-1',
          规格名称: '5个装',
          规格说明: ['5', { text: '00ml' }],
          关联商品: [{ text_arr: ['B', 'A'] }],
          整份成本元: 3.5,
          快递费成本元: 2,
        },
      },
      {
        record_id: 'rec2',
        fields: {
          SKU编号: 'A-2',
          规格名称: '20个装',
          规格说明: '500ml',
          关联商品: [{ text: 'A' }],
          整份成本元: 6.5,
        },
      },
    ],
    source: { base: 'bascn1', table_id: 'tbl1', read_at: '2026-03-01T08:00:00.000Z' },
  };
}
