import { ReloadOutlined, SearchOutlined } from '@ant-design/icons';
import { Alert, Input, Select } from 'antd';
import { useEffect, useMemo, useState } from 'react';
import type { StoreRecord } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card, EmptyState, NoMatchState, ReadContent } from '../kit/page/index.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { confirmStoreIdentity } from './confirm-identity.tsx';
import { GroupDialog } from './group-dialog.tsx';
import { groupOptions, type StoreFilter, shownStores } from './store-filter.ts';
import { BUSY, StoreTable } from './store-table.tsx';
import { useStoreList } from './use-store-list.ts';
import { useStoreLoginVerify } from './use-store-login-verify.ts';
import './stores.css';

interface Props {
  navigate: Navigate;
  /** The page stays mounted while another one is on show. */
  shown: boolean;
}

/** The seller's stores: their groups, and whether each one's browser is logged in to the right shop. */
export function StoresPage({ navigate, shown }: Props) {
  const { stores, loginHint, setupRequired, reading, failure, loadStores, syncStores, changeStore } =
    useStoreList();
  const [check, { results, busy, binding, progress }] = useStoreLoginVerify();
  const [filter, setFilter] = useState<StoreFilter>({ search: '' });
  const [selectedIds, setSelectedIds] = useState<string[]>([]);
  const [grouping, setGrouping] = useState<StoreRecord | null>(null);

  useEffect(() => {
    if (shown && !check.state().busy) void loadStores();
  }, [shown, check, loadStores]);

  const groups = useMemo(() => groupOptions(stores ?? []), [stores]);
  const listed = useMemo(() => shownStores(stores ?? [], filter), [stores, filter]);
  const selected = listed.filter(store => selectedIds.includes(store.record_id));
  // A store that the filter has hidden isn't selected when it appears again.
  if (selected.length < selectedIds.length) setSelectedIds(selected.map(store => store.record_id));
  const unverified = selected.filter(({ record_id }) => {
    const result = results[record_id];
    return result && result.status !== 'verified';
  });

  return (
    <Card
      className="stores-card"
      title="店铺列表"
      actions={
        <ActionButton
          icon={<ReloadOutlined />}
          loading={reading}
          disabled={busy}
          disabledReason={BUSY}
          onClick={() => void syncStores()}
        >
          刷新识别
        </ActionButton>
      }
    >
      <p className="hint">
        登录方式：{loginHint || '使用各店铺自己的浏览器'}
        <br />
        复用已配置店铺的浏览器会话；需要扫码或验证码时请在对应窗口完成，随后自动核验。缺少平台店铺ID映射时仅显示身份待核实。
      </p>
      <div className="controls">
        <Input
          className="stores-search"
          aria-label="搜索店铺"
          placeholder="搜索店铺编号或名称"
          prefix={<SearchOutlined />}
          allowClear
          value={filter.search}
          onChange={({ target }) => setFilter({ ...filter, search: target.value })}
        />
        <Select
          className="stores-groups"
          aria-label="筛选分组"
          placeholder="全部分组"
          allowClear
          options={groups}
          value={filter.group}
          onChange={group => setFilter({ ...filter, group })}
        />
        <div className="controls stores-choice">
          <ActionButton
            type="text"
            disabled={busy || listed.length === 0}
            disabledReason={busy ? BUSY : '列表中没有店铺'}
            onClick={() => setSelectedIds(listed.map(store => store.record_id))}
          >
            全选当前列表（{listed.length}家）
          </ActionButton>
          <ActionButton
            type="text"
            disabled={busy || selected.length === 0}
            disabledReason={busy ? BUSY : NOTHING_SELECTED}
            onClick={() => setSelectedIds([])}
          >
            取消选择
          </ActionButton>
          <span className="stores-count">已选 {selected.length} 家</span>
          <ActionButton
            type="primary"
            uiRole="primary"
            disabled={busy || selected.length === 0}
            disabledReason={busy ? BUSY : NOTHING_SELECTED}
            onClick={() => void check.run(selected)}
          >
            核验登录
          </ActionButton>
          <ActionButton
            disabled={!busy || binding}
            disabledReason={binding ? '正在保存店铺身份' : '当前没有进行中的核验'}
            onClick={check.cancel}
          >
            取消本次核验
          </ActionButton>
          <ActionButton
            type="text"
            disabled={busy || unverified.length === 0}
            disabledReason={busy ? BUSY : '所选店铺中没有未通过的'}
            onClick={() => void check.run(unverified)}
          >
            重试所选未通过店铺
          </ActionButton>
        </div>
      </div>
      {setupRequired ? (
        <SetupRequiredAlert navigate={navigate} />
      ) : (
        <ReadContent name="店铺" content={stores} failure={failure} read={loadStores}>
          {stores => {
            if (stores.length === 0) return <NoStores reading={reading} sync={syncStores} />;
            if (listed.length === 0)
              return (
                <NoMatchState title="没有符合条件的店铺" resetFilter={() => setFilter({ search: '' })} />
              );
            return (
              <StoreTable
                stores={listed}
                results={results}
                busy={busy}
                selectedIds={selectedIds}
                onSelect={setSelectedIds}
                onCheck={store => void check.run([store])}
                onGroup={setGrouping}
                onConfirmIdentity={(store, result) =>
                  confirmStoreIdentity(store, result, async () => {
                    await check.bind(store);
                    void loadStores();
                  })
                }
              />
            );
          }}
        </ReadContent>
      )}
      {progress && (
        <Alert
          className="alert-line notice-below"
          type="info"
          showIcon
          title={progress}
          description={busy && !binding && '店铺依次核验，切换到其他页面也不会中断。'}
        />
      )}
      {grouping && shown && (
        <GroupDialog
          store={grouping}
          groups={groups}
          onSaved={local_group => {
            changeStore(grouping.record_id, { local_group });
            setGrouping(null);
          }}
          onClose={() => setGrouping(null)}
        />
      )}
    </Card>
  );
}

const NOTHING_SELECTED = '请先选择店铺';

function NoStores({ reading, sync }: { reading: boolean; sync(): unknown }) {
  return (
    <EmptyState
      title="还没有店铺"
      text="请先在飞书店铺表中添加，刷新后会出现在这里。"
      actions={
        <ActionButton
          uiRole="functional"
          icon={<ReloadOutlined />}
          loading={reading}
          onClick={() => void sync()}
        >
          刷新识别
        </ActionButton>
      }
    />
  );
}
