import { Alert } from 'antd';
import { changeAround } from '../../kit/actions/index.ts';
import { ROUND_PHASE_LABELS } from './state-labels.ts';
import { useRoundsTable, useTableState } from './use-table.ts';

/** After the program has ended in the middle of a start: what has become of its links. */
export function CleanupNotice() {
  const table = useRoundsTable();
  const cleanup = useTableState(state => state.cleanup);
  if (!cleanup) return null;
  return (
    <Alert
      className="round-cleanup"
      type="warning"
      showIcon
      closable={{ onClose: ({ currentTarget }) => changeAround(currentTarget, table.closeCleanup) }}
      title={`软件中断过，更新了 ${cleanup.count} 个旧任务状态`}
      description={
        <details>
          <summary>查看</summary>
          <ul>
            {cleanup.entries.map(({ label, old_state, new_state, reason }, index) => (
              // Two rounds can have the same link in the same store.
              <li key={index}>
                {`${label}：${ROUND_PHASE_LABELS[old_state]} → ${ROUND_PHASE_LABELS[new_state]}。${reason}`}
              </li>
            ))}
          </ul>
        </details>
      }
    />
  );
}
