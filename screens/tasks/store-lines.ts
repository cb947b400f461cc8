/** With this number of stores in the same state, only the number is shown. */
const MANY_ALIKE = 4;

/** The stores in each line. Each store has its own line, unless many are in the same state. */
export function storeLines<T>(stores: readonly T[], standing: (store: T) => unknown): T[][] {
  return [...Map.groupBy(stores, standing).values()].flatMap(alike =>
    alike.length < MANY_ALIKE ? alike.map(store => [store]) : [alike],
  );
}
