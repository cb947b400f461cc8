/** When a request is repeated while the first one is still running, both get the same answer. */
export function createRepeats(): <T>(request: string, work: () => Promise<T>) => Promise<T> {
  const open = new Map<string, Promise<unknown>>();
  return <T>(request: string, work: () => Promise<T>) => {
    const first = open.get(request) as Promise<T> | undefined;
    if (first) return first;
    const answer = work().finally(() => open.delete(request));
    open.set(request, answer);
    return answer;
  };
}
