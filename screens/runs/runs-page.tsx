import { DownloadOutlined } from '@ant-design/icons';
import { Alert, Typography } from 'antd';
import { useState } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import { Card, EmptyState, NoMatchState, ReadContent } from '../kit/page/index.ts';
import { RunDetailDrawer } from './run-detail-drawer.tsx';
import { RunFilters } from './run-filters.tsx';
import type { RunRecordFilter } from './run-records.ts';
import { RunTable } from './run-table.tsx';
import { useRunRecords } from './use-run-records.ts';
import './runs.css';

/** Every run with its result: to search, to read in full and to export. */
export function RunRecordsPage() {
  const [records, state] = useRunRecords();
  const { rows, appliedFilter, busy, hasMore, exported, refreshError } = state;
  const [filter, setFilter] = useState<RunRecordFilter>({});
  const resetFilter = () => {
    setFilter({});
    void records.load({});
  };
  const nothingToExport = !rows?.length;
  return (
    <div className="page">
      <Card
        title="运行记录"
        actions={
          <ActionButton
            uiRole="functional"
            icon={<DownloadOutlined />}
            disabled={busy || nothingToExport}
            disabledReason={busy ? '正在处理，请稍候' : '没有可以导出的记录'}
            onClick={() => void records.exportTable()}
          >
            导出当前筛选CSV
          </ActionButton>
        }
      >
        <RunFilters filter={filter} change={setFilter} busy={busy} load={records.load} reset={resetFilter} />
        {exported && (
          <Alert
            className="run-export alert-line"
            type="success"
            showIcon
            title={`已导出 ${exported.count} 条记录`}
            description={<Typography.Text copyable>{exported.path}</Typography.Text>}
          />
        )}
        <ReadContent
          name="运行记录"
          content={rows}
          failure={refreshError}
          read={() => records.load(appliedFilter)}
        >
          {rows => {
            if (rows.length > 0)
              return <RunTable rows={rows} hasMore={hasMore} busy={busy} records={records} />;
            return Object.values(appliedFilter).some(Boolean) ? (
              <NoMatchState title="没有符合筛选条件的记录" resetFilter={resetFilter} />
            ) : (
              <EmptyState title="还没有运行记录" text="商品开始上架后会出现在这里。" />
            );
          }}
        </ReadContent>
        <p className="hint">最新的记录排在最前，并会自动更新。</p>
      </Card>
      <RunDetailDrawer run={state.detail} close={records.closeDetail} />
    </div>
  );
}
