import type {
  MultiLinkExecution,
  MultiLinkLink,
  MultiLinkStart,
  MultiLinkTaskRow,
} from '../../../contract/rounds/publishing.ts';

/** What the seller has ticked. */
export interface TickedRounds {
  rounds: Readonly<Record<string, MultiLinkTaskRow>> | null;
  /** The ids of the ticked rounds. */
  ticked: readonly string[];
  /** The links that the seller doesn't want, by round. */
  leftOut: Readonly<Record<string, readonly string[]>>;
}

export function chosenLinks(
  { plan_id, links }: MultiLinkTaskRow,
  leftOut: TickedRounds['leftOut'],
): MultiLinkLink[] {
  return links.filter(({ link_id, startable }) => startable && !leftOut[plan_id]?.includes(link_id));
}

/** Finds the link in a store whose result the seller settles, as long as nobody knows it. */
export function findUnclear(
  rounds: TickedRounds['rounds'],
  settling: { plan_id: string; execution_id: string } | null,
): MultiLinkExecution | undefined {
  const { links = [] } = rounds?.[settling?.plan_id ?? ''] ?? {};
  return links
    .flatMap(({ executions }) => executions)
    .find(({ execution_id, state }) => execution_id === settling?.execution_id && state === 'uncertain');
}

/** What a start would publish: only links that their stores don't have yet. */
export interface ChosenStart extends Pick<MultiLinkStart, 'selections' | 'store_record_ids'> {
  /** How many links, and in how many stores altogether. */
  links: number;
  tasks: number;
  /** Why nothing can be started. */
  obstacle: string;
}

export function chosenStart(
  { rounds, ticked, leftOut }: TickedRounds,
  chosenStores: readonly string[],
): ChosenStart {
  // The order of the clicks doesn't matter: the same choice is the same start.
  const rows = Object.values(rounds ?? {}).filter(({ plan_id }) => ticked.includes(plan_id));
  const wanted = rows.flatMap(row => chosenLinks(row, leftOut));
  const open = wanted.flatMap(link =>
    chosenStores.filter(store => !isIn(link, store)).map(store => ({ link, store })),
  );
  const links = new Set(open.map(({ link }) => link));
  const selections = rows.flatMap(row => {
    const link_ids = row.links.filter(link => links.has(link)).map(({ link_id }) => link_id);
    return link_ids.length > 0 ? { plan_id: row.plan_id, link_ids } : [];
  });
  const obstacle = () => {
    if (rows.length === 0) return '请先勾选商品';
    if (wanted.length === 0) return '请先勾选链接';
    if (chosenStores.length === 0) return '请先选择发布店铺';
    return (
      foreignStore(rows, chosenStores, Object.values(rounds ?? {})) ||
      (open.length === 0 ? '所选链接在这些店铺都已上架' : '')
    );
  };
  return {
    selections,
    store_record_ids: chosenStores.filter(id => open.some(({ store }) => store === id)).toSorted(),
    links: links.size,
    tasks: open.length,
    obstacle: obstacle(),
  };
}

export function isIn({ executions }: MultiLinkLink, store: string): boolean {
  return executions.some(({ store_record_id, state }) => store_record_id === store && state === 'success');
}

/** The stores that all ticked rounds were made for. Undefined when there are none. */
export function commonStores({
  rounds,
  ticked,
}: Pick<TickedRounds, 'rounds' | 'ticked'>): string[] | undefined {
  const [first = [], ...others] = ticked.map(id =>
    (rounds?.[id]?.stores ?? []).map(({ store_record_id }) => store_record_id),
  );
  const common = first.filter(id => others.every(stores => stores.includes(id)));
  return common.length > 0 ? common : undefined;
}

/** A round is published only in the stores that it was made for. */
function foreignStore(
  rows: readonly MultiLinkTaskRow[],
  chosenStores: readonly string[],
  all: readonly MultiLinkTaskRow[],
): string {
  for (const { product_code, stores } of rows) {
    const foreign = chosenStores.find(id => !stores.some(({ store_record_id }) => store_record_id === id));
    const known = all.flatMap(row => row.stores).find(({ store_record_id }) => store_record_id === foreign);
    if (foreign)
      return `${product_code}：${known?.store_name || '所选店铺'}不在本轮生成范围内，请重新生成时把这家店也勾上，或先不选这家店`;
  }
  return '';
}
