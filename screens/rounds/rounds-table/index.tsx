import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { ask } from '../../kit/actions/index.ts';
import { MultiLinkRoundsView } from '../rounds-view/index.tsx';
import { RoundsCard } from './rounds-card.tsx';
import { createRoundsTable } from './table.ts';
import {
  LoginContext,
  type MissingLogins,
  TableContext,
  useRoundsTable,
  useTableState,
} from './use-table.ts';
import './rounds-table.css';

export interface MultiLinkTaskTableProps {
  /** YYYY-MM-DD */
  taskDate: string;
  /** Leads to other days. */
  otherDays: ReactNode;
  /** Has to stay the same object until something in it changes. */
  logins: MissingLogins;
  /** The ids of the stores that are chosen on the page. */
  chosenStores: readonly string[];
  onStoresChange(storeIds: string[]): void;
  /** Leads to the products from which rounds are made. */
  showProducts(): void;
  /** The id of a round that the seller wants to publish next, until it is shown. Empty for none. */
  roundToPublish: string;
  onRoundShown(): void;
}

/** The rounds of a day: the seller starts their links, follows them into the stores, and settles what is unclear. */
export function MultiLinkTaskTable(props: MultiLinkTaskTableProps) {
  return <TableOfDay key={props.taskDate} {...props} />;
}

function TableOfDay(props: MultiLinkTaskTableProps) {
  const [table] = useState(() => createRoundsTable(props.taskDate, ask));
  return (
    <TableContext value={table}>
      <LoginContext value={props.logins}>
        <TableOrRound {...props} />
      </LoginContext>
    </TableContext>
  );
}

function TableOrRound(props: MultiLinkTaskTableProps) {
  const { roundToPublish, onRoundShown, chosenStores, onStoresChange } = props;
  const table = useRoundsTable();
  const openRound = useTableState(state => state.openRound);
  const toPublish = useCallback(
    async (planId: string) => {
      await table.leadToStart(planId);
      const { stores = [] } = table.state().rounds?.[planId] ?? {};
      // The seller has named them when the round was made.
      if (chosenStores.length === 0) onStoresChange(stores.map(({ store_record_id }) => store_record_id));
    },
    [table, chosenStores, onStoresChange],
  );
  useEffect(() => {
    if (!roundToPublish) return;
    void toPublish(roundToPublish);
    onRoundShown();
  }, [toPublish, roundToPublish, onRoundShown]);
  if (!openRound) return <RoundsCard {...props} />;
  return (
    <MultiLinkRoundsView
      key={openRound.planId}
      {...openRound}
      onClose={planId => table.change({ openRound: null, wanted: planId })}
      toPublish={toPublish}
    />
  );
}
