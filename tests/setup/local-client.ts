import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { decrypt } from '../../platform/secrets.ts';
import { drawImages, reviewImages } from '../../workbench/preparation/orders/test-order.ts';
import { clickToClose } from './clicks.ts';

/** Does what another program of the same user does: it reads the address of the local API, and sends requests to it. */
export async function connect(
  root: string,
): Promise<<T = JobView>(method: string, path: string, body?: object) => Promise<T>> {
  const folder = join(root, 'runtime/local-api');
  while (!existsSync(join(folder, 'connection.json'))) await pause(20);
  const { url, credential_file } = JSON.parse(readFileSync(join(folder, 'connection.json'), 'utf8'));
  const token = await decrypt(readFileSync(join(folder, credential_file)));
  return async (method, path, body) => {
    const headers = { Authorization: `Bearer ${token}` };
    const reply = await fetch(`${url}/api/v1/${path}`, {
      method,
      headers,
      body: body && JSON.stringify(body),
    });
    const { ok, data, error } = (await reply.json()) as { ok: boolean; data: never; error: string };
    if (!ok) throw new Error(error);
    return data;
  };
}

/** Makes the images that were ordered for a product, and delivers them. */
export async function deliverImages(root: string, { id, preparation }: JobView): Promise<void> {
  const send = await connect(root);
  const orders = Object.values(preparation?.requests ?? {});
  const claim = {
    request_id: orders.find(({ module }) => module === 'images')?.id,
    producer: 'photo-studio',
  };
  const order = await send<ProductionRequest>('POST', `preparation-jobs/${id}/claim`, claim);
  const { builder_id, input_revision, input_digest } = order;
  await send('POST', `preparation-jobs/${id}/receipt`, {
    ...claim,
    job_id: id,
    builder_id,
    input_revision,
    input_digest,
    receipt_id: 'studio-1',
    evidence: '逐张看图',
    ...reviewImages(order, await drawImages(order)),
  });
}

/** Agrees to the next question of the program, and returns its text. */
export async function agree(page: Page, button = '执行上架'): Promise<string> {
  const target = await page.browser().waitForTarget(target => target.url().startsWith('about:blank#'));
  const question = (await target.page()) as Page;
  await question.waitForSelector('button');
  const asked = await question.evaluate(() => document.body.textContent ?? '');
  // Another window may cover the question. Then nothing is drawn there, and a click that waits for that would wait for ever.
  const answer = question.locator(`::-p-xpath(//button[contains(., "${button}")])`);
  await clickToClose(
    question,
    answer.setEnsureElementIsInTheViewport(false).setWaitForStableBoundingBox(false),
  );
  return asked;
}
