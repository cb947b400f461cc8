import { EditOutlined, HistoryOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';
import { Card } from '../kit/page/index.ts';
import type { TaskHandoff } from '../kit/task-handoff.ts';
import { type HandoffLine, HandoffProgressList, storesHaveBegun } from './start/handoff-progress.ts';
import { useBoard, useTaskBoard } from './use-board.ts';
import './handoff-card.css';

/** The progress of the product that the listing builder has handed over last. */
export function HandoffCard() {
  const { navigate, openDraft } = useTaskBoard();
  const handoff = useBoard(state => state.latestHandoff);
  const taskDate = useBoard(state => state.taskDate);
  const product = useBoard(state => state.products[handoff?.product_record_id ?? '']?.row);
  // On another day, neither the product nor its stores are known.
  if (handoff?.publish_date !== taskDate) return null;

  return (
    <Card
      className="handoff-card"
      title={<span title={product?.商品标题}>{product?.商品编码} 上架进度</span>}
      note={<HandoffProgress handoff={handoff} />}
      actions={
        <>
          <ActionButton
            type="text"
            size="small"
            icon={<EditOutlined />}
            onClick={() => void openDraft(handoff.item_id)}
          >
            返回商品填写
          </ActionButton>
          <ActionButton
            type="text"
            size="small"
            icon={<HistoryOutlined />}
            onClick={() => void navigate('runs')}
          >
            查看运行记录
          </ActionButton>
        </>
      }
    />
  );
}

function HandoffProgress({ handoff }: { handoff: TaskHandoff }) {
  const board = useTaskBoard();
  const startNotice = useBoard(state => state.handoffNotice);
  const taskRows = useBoard(state => state.taskRows);
  const liveStatus = useBoard(state => state.liveStatus);
  const precheckResults = useBoard(state => state.precheckResults);
  const lines = HandoffProgressList(handoff, taskRows ?? [], liveStatus, precheckResults);
  const firstStore = lines.findIndex(({ store }) => store);
  const result = firstStore + handoff.store_ids.length;
  const notice = storesHaveBegun(handoff, taskRows ?? [], liveStatus) ? '' : startNotice;
  // The notice tells the reason, too.
  const ending = lines.slice(result).filter(({ text }) => !notice.endsWith(text));
  return (
    <div className="handoff-progress">
      <ul className="handoff-steps" aria-live="polite" aria-label="方案连续进度">
        {lines.slice(0, firstStore).map(step)}
        <li className="handoff-stores">
          <ul>
            {lines.slice(firstStore, result).map((line, index) => (
              // Stores may have the same name.
              <HandoffStep key={handoff.store_ids[index]} {...line} />
            ))}
          </ul>
        </li>
        {ending.map(step)}
      </ul>
      {notice && (
        <Alert
          className="handoff-notice"
          type={lines[result]?.tone === 'warning' ? 'warning' : 'info'}
          showIcon
          closable={{ onClose: () => board.change({ handoffNotice: '' }) }}
          title={notice}
        />
      )}
    </div>
  );
}

function step(line: HandoffLine) {
  return <HandoffStep key={line.label} {...line} />;
}

function HandoffStep({ label, text, tone, storeName }: HandoffLine) {
  return (
    <li data-tone={tone} title={storeName && `${storeName}：${text}`}>
      <span>{label}</span> <b>{text}</b>
    </li>
  );
}
