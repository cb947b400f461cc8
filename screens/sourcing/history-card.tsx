/*
 * Shows one page of the collected offers, with a filter by state in the header. The card keeps no
 * state of its own: `ask` changes the query in `history`, and the new content comes back through
 * the same prop. `ReadContent` gets the content, the failure and the way to read again, and the
 * content then leads to one of three views: nothing collected yet, nothing in the chosen state, or
 * the table with its pages.
 */
import { SearchOutlined } from '@ant-design/icons';
import { Pagination, Select } from 'antd';
import type { ReactNode } from 'react';
import { RECORD_STATES, type RecordPage } from '../../contract/sourcing/records.ts';
import { Card, EmptyState, NoMatchState, ReadContent } from '../kit/page/index.ts';
import { STATES } from './record-states.ts';
import { RecordTable, type WaysOn } from './record-table.tsx';
import { type History, PAGE_SIZE } from './use-history.ts';

const FILTERS = RECORD_STATES.map(value => ({ value, label: STATES[value].label }));

interface Props extends WaysOn {
  history: History;
  marketButton: ReactNode;
}

/** All offers that were decided on, and how far each is on its way to a plan. */
export function HistoryCard({ history, marketButton, ...waysOn }: Props) {
  const { content, failure, read, query, ask } = history;
  // While nothing was read or collected, the header has neither counts nor a filter, as there
  // would be nothing to filter.
  const hasRecords = content !== undefined && !isEmpty(content);
  return (
    <Card
      title="采集历史"
      note={hasRecords && <Counts {...content} />}
      actions={
        hasRecords && (
          <Select
            className="sourcing-filter"
            size="small"
            aria-label="筛选状态"
            placeholder="全部状态"
            allowClear
            options={FILTERS}
            value={query.status}
            onChange={status => ask({ status, page: 1 })}
          />
        )
      }
    >
      <ReadContent name="采集历史" content={content} failure={failure} read={read}>
        {content => {
          // This must come before the check of `items`, which are empty in both cases. The other
          // order would offer to reset a filter when nothing was collected at all.
          if (isEmpty(content))
            return (
              <EmptyState
                icon={<SearchOutlined />}
                title="还没有采集过商品"
                text="在1688登录，勾选商品并采集。采到的商品会在这里逐个打开，由你决定。"
                actions={marketButton}
              />
            );
          if (content.items.length === 0)
            return (
              <NoMatchState
                title="没有这个状态的商品"
                resetFilter={() => ask({ status: undefined, page: 1 })}
              />
            );
          return (
            <>
              <RecordTable records={content.items} {...waysOn} />
              <Pagination
                className="sourcing-pages"
                size="small"
                align="end"
                current={query.page}
                pageSize={PAGE_SIZE}
                total={content.total}
                showSizeChanger={false}
                hideOnSinglePage
                onChange={page => ask({ page })}
              />
            </>
          );
        }}
      </ReadContent>
    </Card>
  );
}

/** Whether there are no offers yet, in no state. */
export function isEmpty({ queue_summary, total }: RecordPage): boolean {
  // `total` alone can't tell, as a filter without a match may give 0 too. With a total of 0 and `{
  // queued: 2 }` the answer is false; with an empty summary it is true, because `every` holds for
  // an empty list.
  return total === 0 && Object.values(queue_summary).every(count => count === 0);
}

/**
 * A state that is missing from the summary counts as 0: `{ queued: 2 }` reads 0, 0 and 2.
 */
function Counts({ queue_summary: { preparing = 0, generating = 0, queued = 0 } }: RecordPage) {
  return (
    <span className="sourcing-counts">
      准备中 {preparing} · 生成中 {generating} · 排队中 {queued}
    </span>
  );
}
