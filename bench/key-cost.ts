import type { Page } from 'puppeteer-core';

const KEYS = 20;

/**
 * The time that the main thread needs for a key in the field with the cursor, in seconds: for the event, rendering, layout
 * and painting.
 */
export async function keyCost(page: Page): Promise<number> {
  const before = await page.metrics();
  for (let pressed = 0; pressed < KEYS; pressed += 1) {
    await page.keyboard.press(pressed % 2 ? 'Backspace' : '1');
    await page.evaluate(() => new Promise(painted => requestAnimationFrame(() => setTimeout(painted))));
  }
  const after = await page.metrics();
  return ((after.TaskDuration ?? 0) - (before.TaskDuration ?? 0)) / KEYS;
}
