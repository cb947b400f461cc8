import { useState } from 'react';
import { ask } from '../../kit/actions/index.ts';
import { MultiLinkRoundsView } from './placeholder.tsx';
import { RoundsCard } from './rounds-card.tsx';
import { createRoundsTable } from './table.ts';
import { TableContext, useRoundsTable, useTableState } from './use-table.ts';
import './rounds-table.css';

export interface MultiLinkTaskTableProps {
  /** YYYY-MM-DD */
  taskDate: string;
  /** The ids of the stores that are chosen on the page. */
  chosenStores: readonly string[];
  onStoresChange(storeIds: string[]): void;
  /** Leads to the products from which rounds are made. */
  showProducts(): void;
}

/** The rounds of a day: the seller starts their links, follows them into the stores, and settles what is unclear. */
export function MultiLinkTaskTable(props: MultiLinkTaskTableProps) {
  return <TableOfDay key={props.taskDate} {...props} />;
}

function TableOfDay(props: MultiLinkTaskTableProps) {
  const [table] = useState(() => createRoundsTable(props.taskDate, ask));
  return (
    <TableContext value={table}>
      <TableOrRound {...props} />
    </TableContext>
  );
}

function TableOrRound(props: MultiLinkTaskTableProps) {
  const table = useRoundsTable();
  const openRound = useTableState(state => state.openRound);
  if (!openRound) return <RoundsCard {...props} />;
  return (
    <MultiLinkRoundsView
      key={openRound.planId}
      {...openRound}
      onClose={() => table.change({ openRound: null })}
    />
  );
}
