/**
 * For work that may begin anew before it has ended: only the newest counts. Each call begins anew and returns how to ask
 * later whether that is still the newest. A call by itself makes everything count for nothing that is still under way.
 */
export function onlyNewest(): () => () => boolean {
  let newest = 0;
  return () => {
    newest += 1;
    const own = newest;
    return () => own === newest;
  };
}
