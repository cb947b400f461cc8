import { DownloadOutlined } from '@ant-design/icons';
import { Alert, Card, Typography } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';
import { RunDetailDrawer } from './run-detail-drawer.tsx';
import { RunFilters } from './run-filters.tsx';
import { RunTable } from './run-table.tsx';
import { useRunRecords } from './use-run-records.ts';
import './runs.css';

/** Every run with its result: to search, to read in full and to export. */
export function RunRecordsPage() {
  const [records, state] = useRunRecords();
  const { rows, busy, hasMore, exported, refreshError } = state;
  const nothingToExport = !rows?.length;
  return (
    <div className="runs-page">
      {refreshError && <Alert type="warning" showIcon title={`记录暂时没有更新：${refreshError}`} />}
      <Card
        title="运行记录"
        extra={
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
        <RunFilters busy={busy} load={filter => void records.load(filter)} />
        {exported && (
          <Alert
            className="run-export alert-line"
            type="success"
            showIcon
            title={`已导出 ${exported.count} 条记录`}
            description={<Typography.Text copyable>{exported.path}</Typography.Text>}
          />
        )}
        <RunTable records={records} state={state} />
        {hasMore && (
          <ActionButton
            className="run-more"
            icon={null}
            loading={busy}
            onClick={() => void records.loadMore()}
          >
            加载更多
          </ActionButton>
        )}
        <p className="run-note">最新的记录排在最前，并会自动更新。</p>
      </Card>
      <RunDetailDrawer run={state.detail} close={records.closeDetail} />
    </div>
  );
}
