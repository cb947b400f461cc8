/*
 * Lets the seller search the runs, open one in a drawer and export the list. The records object
 * from useRunRecords does the reading and exporting, and its state decides what is drawn here:
 * table, empty state, failure or export result. The page itself keeps only the filter being
 * edited, which takes effect when it is passed to a load. Store names are looked up once here and
 * shared by the table and the drawer.
 */
import { DownloadOutlined } from '@ant-design/icons';
import { Alert, Typography } from 'antd';
import { useState } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card, EmptyState, FailedNotice, NoMatchState, ReadContent, SampleTag } from '../kit/page/index.ts';
import { ImageRequests } from './image-requests.tsx';
import { RunDetailDrawer } from './run-detail-drawer.tsx';
import { RunFilters } from './run-filters.tsx';
import type { RunRecordFilter } from './run-records.ts';
import { RunTable } from './run-table.tsx';
import { useRunRecords } from './use-run-records.ts';
import { useStoreLabels } from './use-store-labels.ts';
import './runs.css';

/** Every run with its result: to search, to read in full and to export. */
export function RunRecordsPage({ navigate }: { navigate: Navigate }) {
  const [records, state] = useRunRecords();
  // A failure is told in one place. While there are rows, failed appears as a notice below them
  // and ReadContent gets an empty text; before that, ReadContent shows its reason and retries
  // through failed.retry. In the other cases ReadContent gets refreshError.
  const { rows, appliedFilter, reading, exporting, hasMore, exported, refreshError, failed } = state;
  const busy = reading || exporting;
  const storeLabel = useStoreLabels();
  // This is the draft in the filter fields. The filter behind the rows on show is appliedFilter,
  // and the two differ while the seller is typing.
  const [filter, setFilter] = useState<RunRecordFilter>({});
  // Both steps are needed: the first empties the fields, the second reads the list without a
  // filter. Clearing the draft alone would leave the old rows on show.
  const resetFilter = () => {
    setFilter({});
    void records.load({});
  };
  // True before the first read as well as for an empty list, since rows may still be unset.
  const nothingToExport = !rows?.length;
  return (
    <div className="page">
      <ImageRequests navigate={navigate} />
      <Card
        title="运行记录"
        note={
          rows && (
            <>
              {hasMore && '最近 '}
              {rows.length} 次 <SampleTag />
            </>
          )
        }
        actions={
          <ActionButton
            uiRole="functional"
            size="small"
            icon={<DownloadOutlined />}
            loading={exporting}
            disabled={reading || nothingToExport}
            disabledReason={reading ? '正在处理，请稍候' : '没有可以导出的记录'}
            onClick={() => void records.exportTable()}
          >
            导出当前筛选CSV
          </ActionButton>
        }
      >
        <RunFilters
          filter={filter}
          change={setFilter}
          reading={reading}
          busy={busy}
          load={records.load}
          reset={resetFilter}
        />
        <ReadContent
          name="运行记录"
          content={rows}
          failure={rows && failed ? '' : failed?.reason || refreshError}
          read={() => (failed ? failed.retry() : records.load())}
        >
          {rows => {
            if (rows.length > 0)
              return (
                <RunTable
                  rows={rows}
                  hasMore={hasMore}
                  reading={reading}
                  records={records}
                  storeLabel={storeLabel}
                />
              );
            // Empty strings do not count as a filter. After a search with { store: '',
            // product_code: '' } an empty list means that there are no runs yet; with store 'st05'
            // it means that nothing matched.
            return Object.values(appliedFilter).some(Boolean) ? (
              <NoMatchState title="没有符合筛选条件的记录" resetFilter={resetFilter} />
            ) : (
              <EmptyState title="还没有运行记录" text="商品开始上架后会出现在这里。" />
            );
          }}
        </ReadContent>
        {rows && failed && <FailedNotice {...failed} />}
        {exported && !failed && !refreshError && (
          <Alert
            className="run-export alert-line notice-below"
            type="success"
            showIcon
            title={`已导出 ${exported.count} 条记录`}
            description={<Typography.Text copyable>{exported.path}</Typography.Text>}
          />
        )}
        <p className="hint">最新的记录排在最前，并会自动更新。</p>
      </Card>
      <RunDetailDrawer run={state.detail} storeLabel={storeLabel} close={records.closeDetail} />
    </div>
  );
}
