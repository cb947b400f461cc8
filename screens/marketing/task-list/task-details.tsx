/*
 * Renders what is known about one task, from its number and check errors down to its stores,
 * products, submission and raw observation. Only the ID is certain to be there, so each part
 * checks its own data and is left out when that is missing. The submission line is the exception:
 * it always says something.
 */
import { Alert, Table, type TableColumnType, Typography } from 'antd';
import type { MarketingTask } from '../../../contract/marketing.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { OriginalText } from '../../kit/original-text.tsx';
import { StatusTag } from '../../kit/state-colors.tsx';
import { taskNews } from '../task-news.ts';
import { TaskStatus } from './task-status.tsx';

/**
 * Taken from the task's own field, so the columns follow any change of the contract.
 */
type ProductResult = MarketingTask['product_results'][number];

const RESULT_COLUMNS: TableColumnType<ProductResult>[] = [
  {
    title: '商品ID',
    width: 320,
    ellipsis: true,
    // The cell may be cut off, so the full name is in the tooltip as well. A result without a name
    // shows just its ID.
    render: (_, { product_id, name }) => (
      <span title={name}>
        {product_id}
        {name && <small className="hint"> {name}</small>}
      </span>
    ),
  },
  { title: '状态', width: 120, render: (_, { status }) => <TaskStatus status={status} /> },
  {
    title: '说明',
    className: 'marketing-task-offer',
    // An error hides the offer. If both are empty, a dash stands there.
    render: (_, { error, offer }) => (error ? userErrorText(error) : offer || '—'),
  },
];

/** The result of a task in each store and for each product. The seller's own program may not tell all of it. */
export function TaskDetails({ task }: { task: Pick<MarketingTask, 'id'> & Partial<MarketingTask> }) {
  const { id, check, stores, product_results, execution_id, execution_ref, observation } = task;
  const reason = task.execution_error;
  // A store's line may carry the very same message, and then the alert further down would only
  // repeat it. The raw texts are compared, before userErrorText changes their wording.
  const isTold = stores?.some(({ message }) => message === reason);
  return (
    <div className="marketing-task">
      <Typography.Text type="secondary" copyable={{ text: id }}>
        任务编号 {id}
      </Typography.Text>
      {check?.errors?.map(error => (
        <StatusTag key={error} kind="error" status={userErrorText(error)} />
      ))}
      {stores?.map(({ store_id, store_name, count, status, message }) => (
        <div key={store_id}>
          {`${store_name} · ${count} 个商品 `}
          <TaskStatus status={status} message={message} />
        </div>
      ))}
      {product_results && product_results.length > 0 && (
        <Table<ProductResult>
          size="small"
          rowKey="product_id"
          columns={RESULT_COLUMNS}
          dataSource={product_results}
          pagination={false}
        />
      )}
      {execution_id && <span className="hint">执行编号 {execution_ref || execution_id}</span>}
      {reason && !isTold && (
        <Alert className="alert-line" type={taskNews(task).type} showIcon title={userErrorText(reason)} />
      )}
      <Submission {...task} />
      {observation && <OriginalText>{JSON.stringify(observation, null, 2)}</OriginalText>}
    </div>
  );
}

/**
 * `submitted` is asked first because it settles the matter, whatever the intent says. An intent
 * alone means that the outcome is still open. If neither was told, the task counts as not
 * submitted.
 */
function Submission({ submitted, submit_intent }: Partial<MarketingTask>) {
  if (submitted) return <div>平台提交：报名结果已核验</div>;
  if (!submit_intent) return <div>平台提交：尚未提交</div>;
  return (
    <div className="marketing-task-unclear">
      <strong>平台提交：</strong>已进入提交阶段，结果待核验
    </div>
  );
}
