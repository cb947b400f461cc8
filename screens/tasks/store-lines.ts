/** From so many stores on that stand alike, only their number is shown. */
const MANY_ALIKE = 4;

/** The stores that share a line: each has its own, unless many of them stand alike. */
export function storeLines<T>(stores: readonly T[], standing: (store: T) => unknown): T[][] {
  return [...Map.groupBy(stores, standing).values()].flatMap(alike =>
    alike.length < MANY_ALIKE ? alike.map(store => [store]) : [alike],
  );
}
