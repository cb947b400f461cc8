/*
 * Measures two costs of the assistant. The first figure opens a planned product in the page, lets
 * the assistant propose a change, and then counts what is drawn while nothing happens. The second
 * needs no page: it fills a session with photos through the service and measures the size of a
 * single read of its history.
 */
import { rmSync } from 'node:fs';
import { startService } from '../host/sop-api/test-service.ts';
import { testRoot } from '../sidecar/test-process.ts';
import { invokeFrom } from '../tests/setup/sellers-program.ts';
import { writePlannedProduct } from './plan-view.ts';
import { drawnInQuietPolls, watch } from './poll-renders.ts';

const PHOTOS = 100;
const PHOTO_BYTES = 5 * 1024 * 1024;

/**
 * How many components are drawn again during ten polls of the assistant without changes. Its panel shows a product, and values
 * that wait for a yes.
 */
export async function assistantQuietPollFigure(): Promise<number> {
  const { root, id } = await writePlannedProduct();
  return watch(root, { key: 'agent', type: 'agent.history' }, async watched => {
    const { page } = watched;
    // This function runs in the browser and cannot see variables from here, so the id is passed
    // in. It is stored before the event tells the page to look.
    await page.evaluate(id => {
      localStorage.setItem('sop.selected', id);
      window.dispatchEvent(new CustomEvent('plan-list-changed'));
    }, id);
    const invoke = invokeFrom(page);
    const { id: session_id } = await invoke('agent.sessions.create');
    const attachments = [{ name: '说明.txt', data: 'YQ==' }];
    await invoke('agent.chat', { session_id, content: '写入 元旦活动', attachments });
    // All three texts have to be on screen before counting starts, or their first drawing would
    // count as drawing again.
    for (const shown of ['说明.txt', '折叠收纳箱', '待写入'])
      await page.waitForSelector(`main ::-p-text(${shown})`);
    return drawnInQuietPolls(watched);
  });
}

/** One read of 200 messages with a hundred photos of 5 MB, in KB. */
export async function assistantHistoryFigure(): Promise<number> {
  const root = testRoot();
  const { invoke, end } = await startService(root);
  try {
    const { id: session_id } = await invoke('agent.sessions.create', {});
    // Base64 turns 5,242,880 bytes into 6,990,508 characters. All messages share this one string.
    const data = Buffer.alloc(PHOTO_BYTES).toString('base64');
    for (let sent = 1; sent <= PHOTOS; sent += 1) {
      const attachments = [{ name: `保鲜盒主图 ${sent}.png`, data }];
      await invoke('agent.chat', { session_id, content: `把第 ${sent} 张图放在最前面`, attachments });
    }
    const history = await invoke('agent.history', { session_id, limit: 2 * PHOTOS });
    // A shorter history would give a figure that looks better than it is. 100 chats must leave 200
    // messages.
    if (history.length !== 2 * PHOTOS) throw new Error('Messages are missing');
    // Counts bytes, because a Chinese character is one unit of a string but three bytes in UTF-8.
    return Buffer.byteLength(JSON.stringify(history)) / 1024;
  } finally {
    await end();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
