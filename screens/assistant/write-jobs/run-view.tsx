/*
 * Shows the state of the run and a table of the jobs in the open session, and mounts the details
 * of whichever job the parent names by id. One useWorkAction serves the resume button and the
 * details alike, so while one of them works the other is blocked too. Which job is open is kept by
 * the parent and changed through openJob.
 */
import { Alert, Table, type TableProps } from 'antd';
import type { AssistantJob, AssistantRun } from '../../../contract/assistant.ts';
import { RunButton, useFocusInPlace } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { FailureAlert } from '../../kit/failure-alert.tsx';
import { Card, RowActions, RowButton } from '../../kit/page/index.ts';
import { StatusTag, statusTone } from '../../kit/state-colors.tsx';
import { useAssistantPart } from '../assistant-context.ts';
import { JobDetails } from './details/index.tsx';
import { progressOf } from './job-state.ts';
import { useWorkAction, type WorkAction } from './use-work-action.ts';

interface Props {
  /**
   * Comes from the parent and blocks every action here, even when none was started from this view.
   */
  busy: boolean;
  /** The id of the job whose details are open. */
  job?: string;
  /**
   * Called without an id, it closes the details.
   */
  openJob(id?: string): void;
}

/** The run and the jobs of the open session. The details of a job can be opened from elsewhere. */
export function AgentSessionRunView({ busy, job, openJob }: Props) {
  // Both are read from the same work object, so the run and the jobs belong to the same reading.
  const { jobs, run } = useAssistantPart(({ work }) => work);
  // Lives here rather than in the details, so its working flag and failure outlast a dialog that
  // the seller closes early.
  const action = useWorkAction();
  const closed = busy || action.working;

  const columns: TableProps<AssistantJob>['columns'] = [
    { title: '任务', dataIndex: 'title' },
    { title: '状态', width: 80, render: (_, { status }) => <StatusTag status={status} /> },
    { title: '进度', width: 64, align: 'right', render: (_, job) => progressOf(job) },
    {
      title: '操作',
      width: 90,
      // Only the id is passed on; the details look the job up themselves.
      render: (_, { id }) => (
        <RowActions>
          <RowButton disabled={closed} disabledReason="正在处理，请稍候" onClick={() => openJob(id)}>
            查看明细
          </RowButton>
        </RowActions>
      ),
    },
  ];
  // A failure appears on the card only while no details are open, since the dialog shows its own.
  // The key on JobDetails makes another id start afresh; without it, the copy of the previous job
  // would stay in state.
  return (
    <Card className="session-run" title="处理进度">
      {action.failure && !job && <FailureAlert failure={action.failure.text} />}
      {run && <Run run={run} closed={closed} resume={action.resume} />}
      {jobs.length > 0 && (
        <Table
          size="small"
          rowKey="id"
          pagination={{ pageSize: 5, hideOnSinglePage: true, showSizeChanger: false }}
          columns={columns}
          dataSource={jobs}
        />
      )}
      {job && <JobDetails key={job} id={job} busy={busy} action={action} close={() => openJob()} />}
    </Card>
  );
}

interface RunProps {
  run: AssistantRun;
  closed: boolean;
  resume: WorkAction['resume'];
}

/**
 * The error text is split at its first 。, so “甲。乙。” gives the title 甲 and the description 乙。 Text
 * without that sign becomes the title alone. The count of operations is the number of keys in
 * calls, which is zero when calls is undefined.
 */
function Run({ run: { status, label, calls = {}, error }, closed, resume }: RunProps) {
  const place = useFocusInPlace('assistant-run');
  // The first sentence says what has happened, the others what follows from it.
  const [, title = '', rest] = /^([^。]*)。?(.*)$/s.exec(userErrorText(error)) ?? [];
  return (
    <>
      <div ref={place} className="controls">
        <StatusTag status={status} />
        <span>
          当前 {label} · 已做 {Object.keys(calls).length} 项操作
        </span>
        {(status === '待核验' || status === '失败') && (
          <div className="controls-end">
            <RunButton uiRole="primary" disabled={closed} disabledReason="正在处理，请稍候" run={resume}>
              核对并继续
            </RunButton>
          </div>
        )}
      </div>
      {error && (
        <Alert
          type={statusTone(status) === 'warning' ? 'warning' : 'error'}
          showIcon
          title={title}
          description={rest || undefined}
        />
      )}
    </>
  );
}
