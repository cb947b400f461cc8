/*
 * Shows the SKUs of one product in a drawer that is steered by the board's skuRecordId. A
 * non-empty id opens it, and closing writes back the empty string. The inner component asks the
 * backend for the details of that record and hands content, failure and the read function to
 * ReadContent, which wraps the title, the count and the table.
 */
import { Drawer, Table, type TableColumnType, Typography } from 'antd';
import { yuanText } from '../../contract/money.ts';
import type { TaskSku } from '../../contract/tasks.ts';
import { invokeInBackground } from '../kit/command.ts';
import { useLastOpened } from '../kit/last-opened.ts';
import { ReadContent } from '../kit/page/index.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { useAnswer } from '../kit/use-answer.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

const COLUMNS: TableColumnType<TaskSku>[] = [
  { title: 'SKU编码', dataIndex: 'code', width: 150 },
  { title: '原始文案', dataIndex: 'source_text' },
  { title: '本任务文案', dataIndex: 'wording' },
  {
    title: '价格',
    width: 100,
    align: 'right',
    // Only null counts as no price. A price of 0 is still formatted as an amount, just as a stock
    // of 0 in the next column shows as 0.
    render: (_, { price }) => (price === null ? '—' : yuanText(price)),
  },
  { title: '库存', width: 80, align: 'right', render: (_, { stock }) => stock ?? '—' },
  {
    title: '资料来源',
    width: 190,
    // Shared data wins over any store prices. Otherwise each store price becomes one part, joined
    // by 、. Without any, the joined text is empty and the general hint about differing stores
    // takes its place.
    render: (_, { shared, store_prices: prices = [] }) => {
      if (shared) return '沿用商品资料';
      const own = prices.map(({ store, price }) => `${store} 售价 ${yuanText(price)}`);
      return own.join('、') || '部分店铺另有价格或库存';
    },
  },
];

/** The SKUs of a product, each with its original text and the text that the task publishes. */
export function TaskSkuDetailsDrawer() {
  const board = useTaskBoard();
  const opened = useBoard(({ skuRecordId }) => skuRecordId);
  const recordId = useLastOpened(opened);
  // Whether the drawer is open depends on the current id, but its content on the one from
  // useLastOpened. The key makes React mount the content afresh for another record, so no
  // component state carries over between products.
  return (
    <Drawer
      open={opened !== ''}
      size="min(1100px, 94vw)"
      title="SKU资料"
      destroyOnHidden
      onClose={() => board.change({ skuRecordId: '' })}
    >
      <TaskSkus key={recordId} recordId={recordId} />
    </Drawer>
  );
}

function TaskSkus({ recordId }: { recordId: string }) {
  const { content, failure, read } = useAnswer(recordId, () =>
    invokeInBackground('tasks.sku_details', { record_id: recordId }, READ_LIMIT),
  );
  return (
    <ReadContent name="SKU资料" content={content} failure={failure} read={read}>
      {({ title, skus }) => (
        <>
          <Typography.Title level={4} style={{ marginTop: 0 }}>
            {title}
          </Typography.Title>
          <p>共 {skus.length} 个SKU</p>
          <Table
            size="small"
            rowKey="id"
            columns={COLUMNS}
            dataSource={skus}
            pagination={{ pageSize: 10, showSizeChanger: false, hideOnSinglePage: true }}
            scroll={{ x: 850 }}
          />
        </>
      )}
    </ReadContent>
  );
}
