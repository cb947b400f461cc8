import { setTimeout as pause } from 'node:timers/promises';
import type { Locator, Page } from 'puppeteer-core';

/** Clicks a button that closes its window, sometimes before the click is confirmed. Then it must not be tried again. */
export async function clickToClose(window: Page, button: Locator<Element>): Promise<void> {
  const closed = new AbortController();
  window.once('close', () => closed.abort());
  await button.click({ signal: closed.signal }).catch(failure => {
    if (!closed.signal.aborted) throw failure;
  });
  while (!window.isClosed()) await pause(20);
}

/** What a seller does with the mouse and the keyboard. `current` is the page that is open at that moment. */
export function clicksOn(current: () => Page) {
  /** Brings an element to the middle of the window. At its lower edge, the page can have a bar that covers the element. */
  async function inSight(selector: string): Promise<void> {
    const element = await current().locator(selector).waitHandle();
    await element.evaluate(element => {
      if (element instanceof HTMLElement && !element.closest('.page-foot, [role=dialog]'))
        element.scrollIntoView({ block: 'center' });
    });
  }

  function button(label: string) {
    // The other tab of a page can have a button with the same name.
    const selector = `main [data-action-label="${label}"]:not([disabled], [style*="display: none"] *)`;
    const locator = current().locator(selector);
    return {
      async click(): Promise<void> {
        await inSight(selector);
        await locator.click();
      },
      wait: () => locator.wait(),
      waitHandle: () => locator.waitHandle(),
    };
  }

  /** Ticks the stores in which a listing will be published. */
  async function tick(...stores: string[]): Promise<void> {
    for (const store of stores) await current().locator(`#builder-stores ::-p-text(${store})`).click();
  }

  /** Clicks a button of an open dialog, after the dialog has stopped moving. */
  async function press(label: string, dialog = ''): Promise<void> {
    const openDialog = `//div[@role="dialog" and not(contains(@class, "-zoom-")) and contains(., "${dialog}")]`;
    await current()
      .locator(`::-p-xpath(${openDialog}//button[not(@disabled) and contains(., "${label}")])`)
      .click();
  }

  /** The same for the last dialog. It also waits until nothing covers the page any more. */
  async function answer(label: string, dialog?: string): Promise<void> {
    await press(label, dialog);
    await current().waitForSelector('.ant-modal-wrap:not([style*="display: none"])', { hidden: true });
  }

  /** Replaces the text of a field in one step, as a paste does. */
  async function fill(field: string, text: string): Promise<void> {
    const page = current();
    await inSight(field);
    await page.locator(field).click();
    await page.keyboard.down('Control');
    await page.keyboard.press('a');
    await page.keyboard.up('Control');
    await page.keyboard.sendCharacter(text);
  }

  async function choose(label: string, ...options: string[]): Promise<void> {
    const page = current();
    const field = page.locator(`main .ant-select:not(.ant-select-disabled) [aria-label="${label}"]`);
    // While the page still reads something, its fields move, and a click would miss.
    await (await field.waitHandle()).press('Enter');
    const list = '.ant-select-dropdown:not(.ant-select-dropdown-hidden)';
    for (const option of options) await page.locator(`${list} .ant-select-item[title="${option}"]`).click();
    await page.keyboard.press('Escape');
    // The next field can have the same options.
    await page.waitForSelector(list, { hidden: true });
  }

  /** Opens a section of a product on its way to a listing. */
  async function openSection(id: string, name: string): Promise<void> {
    const page = current();
    await page.evaluate(id => localStorage.setItem('sop.selected', id), id);
    await page.locator('.nav-menu button[data-page=new-product]').click();
    const entry = page.locator(`.plan-sections ::-p-xpath(.//button[normalize-space(.)="${name}"])`);
    const section = await (await entry.waitHandle()).evaluate(button => button.getAttribute('data-page'));
    await entry.click();
    // The section before can have a button with the same name.
    await page.waitForSelector(`main[data-action-page=${section}]`);
  }

  function says(text: string): Promise<unknown> {
    return current().waitForFunction(text => document.body.textContent.includes(text), { polling: 50 }, text);
  }

  return { button, press, answer, fill, choose, tick, openSection, says };
}
