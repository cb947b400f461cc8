/*
 * Shows the seller's stores with their search, group filter, login checks and group dialog. It
 * ties two sources together: the list hook, which reads and changes the records, and the login
 * check, whose state is passed to the controls, the table and the notice. While the page is on
 * show the list is polled, but reads are skipped during a check. Filtering narrows the list first,
 * and the table, the controls and the selection all work on what is left. The check's notice
 * stands outside the list's content, so it stays when that content gives way to the setup alert.
 */
import { ReloadOutlined, SearchOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import { useEffect, useMemo, useState } from 'react';
import type { StoreRecord } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card, EmptyState, NoMatchState, ReadContent, SampleNote } from '../kit/page/index.ts';
import { startPolling } from '../kit/polling.ts';
import { useSampleStores } from '../kit/sample-stores.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { groupOptions, type StoreFilter, shownStores } from '../kit/store-filter.ts';
import { BUSY, CheckControls } from './check-controls.tsx';
import { CheckNotice } from './check-notice.tsx';
import { confirmStoreIdentity } from './confirm-identity.tsx';
import { GroupDialog } from './group-dialog.tsx';
import { StoreTable } from './store-table.tsx';
import { useStoreList } from './use-store-list.ts';
import { useStoreLoginVerify } from './use-store-login-verify.ts';
import './stores.css';

const POLL_MS = 4000;

interface Props {
  navigate: Navigate;
  /** The page stays mounted while another one is on show. */
  shown: boolean;
}

/** The seller's stores: their groups, and whether each one's browser is logged in to the right shop. */
export function StoresPage({ navigate, shown }: Props) {
  const { stores, loginHint, setupRequired, reading, failure, ...list } = useStoreList();
  // loadStores and followStores are dependencies of the polling effect. If they were new functions
  // on each render, polling would start over each time.
  const { loadStores, followStores, syncStores, changeStore } = list;
  // `check` has the methods and the live state, while `login` is the state as of this render.
  const [check, login] = useStoreLoginVerify();
  const [filter, setFilter] = useState<StoreFilter>({ search: '' });
  const [selectedIds, setSelectedIds] = useState<string[]>([]);
  // The store whose group dialog is open. It is kept while the page is hidden, when the dialog
  // isn't rendered, so the dialog comes back with the page.
  const [grouping, setGrouping] = useState<StoreRecord | null>(null);

  useEffect(() => {
    if (!shown) return;
    // Belongs to this run of the effect, so each time the page comes on show it begins with
    // loadStores. The switch to followStores stands after the await: a first read that throws, or
    // is skipped during a check, is followed by another loadStores.
    let read = loadStores;
    return startPolling({
      everyMs: () => POLL_MS,
      async read() {
        // Asks the live state, because `login.busy` would be frozen at its value from when the
        // effect ran. As a dependency it would restart polling with every check.
        if (check.state().busy) return;
        await read();
        read = followStores;
      },
    });
  }, [shown, check, loadStores, followStores]);

  const groups = useMemo(() => groupOptions(stores ?? []), [stores]);
  const listed = useMemo(() => shownStores(stores ?? [], filter), [stores, filter]);
  // Follows the order of the list, not of the clicks. With a, b and c selected and a search that
  // leaves a, one store stands against three ids, so the ids are cut to a. In the next render both
  // counts are 1 and nothing more is set.
  const selected = listed.filter(store => selectedIds.includes(store.record_id));
  // A store that the filter has hidden isn't selected when it appears again.
  if (selected.length < selectedIds.length) setSelectedIds(selected.map(store => store.record_id));
  /** Then the content has a button that reads them. */
  const unread = !stores && failure !== '' && !setupRequired;
  // Drawn small in the card's header, or at normal size in the empty state. The header leaves it
  // out when the list is empty, so it doesn't appear twice.
  const refresh = (size?: 'small') => (
    <ActionButton
      size={size}
      icon={<ReloadOutlined />}
      loading={reading}
      disabled={login.busy}
      disabledReason={BUSY}
      onClick={() => void syncStores()}
    >
      刷新识别
    </ActionButton>
  );
  return (
    <Card
      className="stores-card"
      title="店铺列表"
      note={stores && `${listed.length} 家店铺`}
      actions={stores?.length !== 0 && !unread && refresh('small')}
    >
      {setupRequired ? (
        <SetupRequiredAlert navigate={navigate} />
      ) : (
        <ReadContent name="店铺" content={stores} failure={failure} read={stores ? syncStores : loadStores}>
          {stores =>
            stores.length === 0 ? (
              <EmptyState
                title="还没有店铺"
                text="请先在飞书店铺表中添加，再点“刷新识别”。"
                actions={refresh()}
              />
            ) : (
              <>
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
                  <CheckControls
                    {...login}
                    run={check.run}
                    listed={listed}
                    selected={selected}
                    select={stores => setSelectedIds(stores.map(store => store.record_id))}
                  />
                </div>
                {listed.length === 0 ? (
                  <NoMatchState title="没有符合条件的店铺" resetFilter={() => setFilter({ search: '' })} />
                ) : (
                  <StoreTable
                    {...login}
                    stores={listed}
                    selectedIds={selectedIds}
                    onSelect={setSelectedIds}
                    onCheck={store => void check.run([store])}
                    onGroup={setGrouping}
                    onConfirmIdentity={(store, result) =>
                      confirmStoreIdentity(store, result, async () => {
                        // Rejects when the save fails. The reload is then skipped, and the failure
                        // goes on to the caller of this callback.
                        await check.bind(store);
                        // Not awaited, so the callback is done once the identity is saved, however
                        // long the read takes.
                        void loadStores();
                      })
                    }
                  />
                )}
                <LoginNote hint={loginHint} />
              </>
            )
          }
        </ReadContent>
      )}
      <CheckNotice {...login} cancel={check.cancel} />
      {grouping && shown && (
        <GroupDialog
          store={grouping}
          groups={groups}
          onSaved={local_group => {
            // Changes the record in place, so the row shows its new group without waiting for the
            // next read.
            changeStore(grouping.record_id, { local_group });
            setGrouping(null);
          }}
          onClose={() => setGrouping(null)}
        />
      )}
    </Card>
  );
}

/** How the stores are logged in to. Its place is there before the sidecar has said whether there is anything to log in to. */
function LoginNote({ hint }: { hint: string }) {
  // Only an explicit false brings the login hint. As long as the answer is open, the other branch
  // holds the place.
  const samples = useSampleStores();
  return (
    <div className="stores-login-note">
      {samples === false ? (
        <p className="hint">
          登录方式：{hint || '使用各店铺自己的浏览器'}。
          <br />
          复用已配置店铺的浏览器会话；需要扫码或验证码时请在对应窗口完成，随后自动核验。缺少平台店铺ID映射时仅显示身份待核实。
        </p>
      ) : (
        <SampleNote>
          这些店铺是示例，核验和上架都不会打开真实店铺。怎样换成你的店铺，见“设置”里的“查看飞书配置说明”。
        </SampleNote>
      )}
    </div>
  );
}
