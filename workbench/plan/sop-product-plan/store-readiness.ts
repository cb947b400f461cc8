/*
 * Checks how many stores are targeted and, when a list of stores is given, looks up each target in
 * it by record id. A target that isn't listed gets a single point, since there is no record to
 * check further.
 */
import { trimmed } from '../../../contract/readiness/draft-parts.ts';
import { type StoreRecord, storeEnabled, storeField } from '../../../contract/stores.ts';
import type { Point } from './blocking-items.ts';

/** Why a plan can't be carried out in its target stores. */
export function storePoints(targets: string[], stores: StoreRecord[] | undefined): Point[] {
  // An empty list differs from no list: with it, each target is reported as not found, while
  // without one the lookup is skipped.
  const known = new Map(stores?.map(store => [store.record_id, store]));
  return [
    ['store_missing', 'store_id', targets.length === 0 && '未选择目标店铺', '选择并保存一个明确的目标店铺'],
    ...(stores ? targets.flatMap(id => storeRecordPoints(id, known.get(id))) : []),
    [
      'multiple_stores',
      'store_ids',
      targets.length > 1 && '当前平台规则证据只覆盖一个店铺，不能推断其他店铺',
      '请先只选 1 家店铺，其他店铺在采用后单独上架',
    ],
  ];
}

function storeRecordPoints(id: string, store: StoreRecord | undefined): Point[] {
  if (!store)
    return [
      [
        'store_not_found',
        'store_id',
        '目标店铺已经不在店铺列表中',
        '请到“店铺管理”点“刷新识别”，再选择目标店铺',
      ],
    ];
  // Both can apply at once, and the id in the reason tells several targets apart.
  return [
    [
      'store_disabled',
      'store_id',
      !storeEnabled(store) && `目标店铺未启用或启用状态未知：${id}`,
      '启用该店铺并重新加载店铺',
    ],
    [
      'store_identity_missing',
      '店铺后台名称',
      !trimmed(storeField(store, '店铺后台名称')) && `目标店铺缺少后台身份：${id}`,
      '补齐店铺后台名称并重新加载',
    ],
  ];
}
