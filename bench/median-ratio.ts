/** Measures two things in turns, so that both meet the same machine, and answers the median of their ratios. */
export async function medianRatio(
  rounds: number,
  measure: () => Promise<number>,
  against: () => Promise<number>,
): Promise<number> {
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round += 1) ratios.push((await measure()) / (await against()));
  return ratios.toSorted((a, b) => a - b)[Math.floor(rounds / 2)] ?? Number.NaN;
}
