import type { Page } from 'puppeteer-core';
import type { DraftForm } from '../contract/listings/drafts.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { openProgram } from '../tests/setup/program.ts';
import { keyCost } from './key-cost.ts';
import { medianRatio } from './median-ratio.ts';

const FIELD = '.sku-table input[data-column="价格"]';

/** The page's work for a key in a price field with a hundred SKUs ÷ the work for the same key with one SKU. */
export async function skuKeyFigure(): Promise<number> {
  const program = await openProgram();
  const page = await pageOf(program.window);
  await page.waitForSelector('main[data-action-page=home] .run-counter');
  try {
    const [one, hundred] = [await createDraft(page, 1), await createDraft(page, 100)];
    const keysIn = (draft: string) => async () => {
      await openDraft(page, draft);
      return keyCost(page);
    };
    return await medianRatio(7, keysIn(hundred), keysIn(one));
  } finally {
    await program.end();
  }
}

function createDraft(page: Page, count: number): Promise<string> {
  return page.evaluate(async count => {
    const { id, revision, form } = await window.listingApp.invoke('builder.create', {});
    const skus = Array.from({ length: count }, (_, index) => ({
      id: `sku-${index}`,
      code: '',
      value1: `颜色${Math.floor(index / 5)}`,
      value2: `尺码${index % 5}`,
      price: 59.9 + index,
      stock: 5000,
      image: '',
    }));
    const filled: DraftForm = { ...form, title: '加绒卫衣', spec1: '颜色', spec2: '尺码', skus };
    await window.listingApp.invoke('builder.save', { id, revision, form: filled });
    return id;
  }, count);
}

/** Opens the builder page again with a draft, and puts the cursor into its first price. */
async function openDraft(page: Page, draft: string): Promise<void> {
  await page.evaluate(id => localStorage.setItem('builder.selected', id), draft);
  await page.reload();
  await page.locator('button[data-page=builder]').click();
  await page.waitForSelector(FIELD);
  await page.waitForNetworkIdle();
  await page.focus(FIELD);
  await keyCost(page);
}
