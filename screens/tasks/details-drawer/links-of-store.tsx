/*
 * Lists the links of one task with their states, below a line that counts them. When a link is
 * uncertain or failed, that line gets a button that closes the details and leads to the link's
 * round in the tab for several links. The counts come from phases worked out once for the list,
 * while each state cell looks up its own execution by execution_key.
 */
import { Table, type TableColumnType } from 'antd';
import { type LiveStatus, linkStatus } from '../../../contract/task-phases.ts';
import type { LinkOfTask, ListingTaskRow } from '../../../contract/tasks.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { TaskThumbnail } from '../../kit/thumbnails.tsx';
import { LOGGED_IN_SINCE } from '../board/missing-logins.ts';
import { linkStanding } from '../state-words.ts';
import { useBoard, useTaskBoard } from '../use-board.ts';

interface Props {
  task: ListingTaskRow;
  liveStatus: LiveStatus;
}

/** The links of a product in one store. */
export function LinksOfStore({ task, liveStatus }: Props) {
  const board = useTaskBoard();
  const links = task.multi_link?.items ?? [];
  // Has the same order as links, so that an index found here also fits there.
  const phases = links.map(link => linkStatus(link, liveStatus));
  const count = (wanted: string) => phases.filter(phase => phase === wanted).length;
  // Uncertain links go before failed ones: with one of each, the button offers 核对 and not 重试.
  const [phase, wayOut] =
    count('uncertain') > 0 ? (['uncertain', '核对'] as const) : (['failed', '重试'] as const);
  // For the phases success, failed, uncertain this is the third link. When no link has the phase,
  // indexOf gives -1, the lookup gives undefined, and the button is left out.
  const faulty = links[phases.indexOf(phase)];
  const columns: TableColumnType<LinkOfTask>[] = [
    { title: '序号', dataIndex: 'display_index', width: 65 },
    { title: '首图', width: 72, render: (_, { first_image }) => <FirstImage image={first_image} /> },
    { title: '标题', dataIndex: 'title' },
    { title: '状态', width: 260, render: (_, link) => <LinkState link={link} liveStatus={liveStatus} /> },
    { title: '平台商品ID', width: 150, render: (_, { product_id }) => product_id || '未记录' },
  ];
  return (
    <>
      <p className="task-secondary task-links-summary">
        已发布 {count('success')} 条，共 {links.length} 条，待确认 {count('uncertain')} 条
        {faulty && (
          <ActionButton
            type="link"
            size="small"
            icon={null}
            onClick={() =>
              board.change({ detailsRecordId: '', tab: 'multi', roundToPublish: faulty.plan_id })
            }
          >
            到“多链接任务”里{wayOut}
          </ActionButton>
        )}
      </p>
      <Table size="small" rowKey="execution_key" columns={columns} dataSource={links} pagination={false} />
    </>
  );
}

function FirstImage({ image: { path } }: { image: LinkOfTask['first_image'] }) {
  // An empty path is shown as a failed image.
  return <TaskThumbnail image={path ? { state: 'ready', path } : { state: 'failed' }} />;
}

/** The state of a link, with its step, or with what has gone wrong. */
function LinkState({ link, liveStatus }: { link: LinkOfTask; liveStatus: LiveStatus }) {
  const { phase, text, tone } = linkStanding(link, liveStatus);
  // Such a link shows LOGGED_IN_SINCE in the warning colour in place of its error.
  const hasNewLogin = useBoard(({ tasksWithNewLogin }) => tasksWithNewLogin.includes(link.execution_key));
  // A link without an execution gets empty texts here, so only its tag is shown.
  const { stage = '', state, error = '' } = liveStatus[link.execution_key] ?? {};
  // An error is shown in these two phases only, so one that is still in the live status stays
  // hidden when the link runs again.
  const isFaulty = phase === 'failed' || phase === 'uncertain';
  return (
    <>
      <StatusTag kind={tone}>{text}</StatusTag>
      {phase === 'running' && state === '运行中' && <span className="task-secondary"> {stage}</span>}
      {isFaulty && error && (
        <div className="task-fault" style={{ color: `var(--result-${hasNewLogin ? 'warning' : tone})` }}>
          {hasNewLogin ? LOGGED_IN_SINCE : userErrorText(error)}
        </div>
      )}
    </>
  );
}
