import type { MissingInput, OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import type { Navigate } from '../../../kit/navigate.ts';
import { showFirst } from '../../sections/basic/show-missing.ts';
import { lackOfMoney } from './spending-limits.ts';

/** What the other page shows of an input, by how its label begins. The button that settles it comes first. */
const FIELDS: Record<string, string[]> = {
  实物主照片: ['.photo-tile button:enabled', '[data-action-label=添加照片]:enabled'],
  商品事实: ['.basic-facts [data-action-label^=确认]:enabled', '[data-action-label=添加事实]:enabled'],
  SKU资料: ['[data-action-label=添加SKU]:enabled'],
  已采用标题: [
    '.copy-reason button:enabled',
    '[data-action-label="编辑 标题"]:enabled',
    '[data-action-label=生成商品方案]:enabled',
  ],
};
/** How long the other page may take until it shows the field. */
const LATEST_MS = 2000;
const TRY_MS = 50;

/** What the seller has to settle elsewhere before a set can begin. */
export function missingElsewhere({ missing }: OneclickSet): OneclickSet['missing'] {
  return missing.filter(({ target }) => target !== 'plan-images');
}

/** What a label explains in brackets stands where the seller settles it. */
export function missingText(missing: OneclickSet['missing']): string {
  return `先补齐资料：${missing.map(({ label }) => label.replace(/（.*）$/, '')).join('、')}`;
}

/** Why no other set can begin. Empty when one can. Nobody should settle anything for a set that nobody can pay. */
export function obstacleToSet(set: OneclickSet): string {
  const missing = missingElsewhere(set);
  return lackOfMoney(set) || (missing.length > 0 ? missingText(missing) : '');
}

/** Whether the seller still has to confirm what the photos show. */
export function needsPhotoFacts({ missing }: OneclickSet): boolean {
  return missing.some(({ target }) => target === 'plan-images');
}

/** Leads the seller to where they settle an input that one-click images need. */
export async function settleInput({ label, target }: MissingInput, navigate: Navigate): Promise<void> {
  if (!(await navigate(target))) return;
  const [, fields = []] = Object.entries(FIELDS).find(([start]) => label.startsWith(start)) ?? [];
  for (let waited = 0; waited < LATEST_MS && !showFirst(fields); waited += TRY_MS)
    await new Promise(resolve => setTimeout(resolve, TRY_MS));
}
