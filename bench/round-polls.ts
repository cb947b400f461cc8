/*
 * Measures the page of a full round of links while it polls, using the watched page of the task
 * list figures. The round is written to a new folder first, then opened by clicks from the list of
 * tasks, and measuring starts once all its images are in the page.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { IMAGES_OF_LINK, MOST_ROUND_LINKS } from '../contract/limits.ts';
import { EARLIER_VERSION } from '../sidecar/rounds/test-finished-round.ts';
import { clicksOn } from '../tests/setup/clicks.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { writeFullRound } from './full-round.ts';
import { drawnInQuietPolls, type WatchedPage, watch } from './poll-renders.ts';

const IMAGES = MOST_ROUND_LINKS * IMAGES_OF_LINK;

/** How many components are drawn again during ten polls of a full round without changes. */
export function roundQuietPollFigure(): Promise<number> {
  return withFullRound(drawnInQuietPolls);
}

/** How many images are read again when one of the hundred changes. */
export function changedImageFigure(): Promise<number> {
  return withFullRound(async ({ page, requests, waitForPolls }, plan_id) => {
    // Taken before the change, because the log also holds the thumbnails read when the round was
    // opened. Only the difference counts.
    const read = requests('v2_thumbnail');
    const change = {
      action: 'v2_image',
      operation: 'switch',
      version_id: EARLIER_VERSION,
      plan_id,
      link_id: 'link-7',
      slot_id: 'image-3',
    };
    await page.evaluate(change => window.listingApp.invoke('tasks.multi_link', change), change);
    // Gives the page time to learn of the change and to ask for thumbnails again.
    await waitForPolls(3);
    return requests('v2_thumbnail') - read;
  });
}

async function withFullRound(
  measure: (review: WatchedPage, planId: string) => Promise<number>,
): Promise<number> {
  const root = projectFolder();
  const planId = await writeFullRound(root, 'recstore01');
  // Polls are counted by v2_state here, the request that the open round repeats, and not by
  // tasks.list.
  return watch(root, { key: 'tasks', type: 'v2_state' }, async watched => {
    const { page } = watched;
    const { button, press } = clicksOn(() => page);
    await button('同步任务').click();
    await page.locator('main td [aria-label^="更多操作"]').click();
    await page.locator('.ant-dropdown-menu-item ::-p-text(生成多个链接)').click();
    await press('打开', '以前的链接');
    await page.waitForFunction(
      count => document.querySelectorAll('.round-images img').length === count,
      {},
      IMAGES,
    );
    // The dialog may still be opening.
    await pause(500);
    return measure(watched, planId);
  });
}
