/** The numbers of images as the seller reads them, such as "2、5、24至55". `numbers` are in their order. */
export function imageNumbers(numbers: readonly number[]): string {
  const runs: [first: number, last: number][] = [];
  for (const number of numbers) {
    const run = runs.at(-1);
    if (run?.[1] === number - 1) run[1] = number;
    else runs.push([number, number]);
  }
  return runs
    .map(([first, last]) => {
      if (first === last) return first;
      return last - first > 1 ? `${first}至${last}` : `${first}、${last}`;
    })
    .join('、');
}
