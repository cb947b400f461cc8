/*
 * Shows the freight template and dispatch time of the store with the given id, or what has to
 * happen before they can be shown.
 */
import { type StoreRecord, storeField } from '../../contract/stores.ts';

/** How the first target store sends its parcels. */
export function Freight({ id, stores }: { id?: string; stores: StoreRecord[] | null }) {
  const store = stores?.find(({ record_id }) => record_id === id);
  // An empty setting reads as not set, too.
  const setting = (key: string) => String((store && storeField(store, key)) || '未设置');
  return (
    <p className="hint">
      {store
        ? `运费模板：${setting('运费模板')} · 发货时效：${setting('发货时效')}`
        : `${id ? '读取到店铺资料' : '选择目标店铺'}后显示运费模板与发货时效`}
    </p>
  );
}
