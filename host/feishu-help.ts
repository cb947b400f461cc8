import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { UNPACK_AGAIN } from '../contract/recognized-messages.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import { refuse } from '../platform/refusal.ts';
import { waitAtMost } from '../platform/wait.ts';
import type { Paths } from './paths.ts';

const DOCUMENT = '飞书连接说明.pdf';

/** If the system has reported no error by then, the seller gets the answer that the manual is open. */
const ANSWER_LIMIT_MS = 3_000;
/** When the system's program fails later than this, the seller has already seen the manual in it. */
const LATE_FAILURE_LIMIT_MS = 30_000;

/** Opens the manual with the system's program for such files. Without one, a window of our own shows it. */
export async function openFeishuHelp(
  desktop: Pick<Desktop, 'openWithSystem' | 'openDocumentWindow'>,
  { program, resources, packaged }: Paths,
): Promise<{ opened: true; mode: 'system' | 'window' }> {
  const path = packaged ? join(resources, 'help', DOCUMENT) : join(program, 'docs', DOCUMENT);
  if (!existsSync(path)) throw refuse(`找不到飞书连接说明。${UNPACK_AGAIN}`);
  const openWindow = () =>
    desktop.openDocumentWindow({ title: '飞书连接说明', path, width: 1000, height: 800 });

  const failed = desktop.openWithSystem(path).then(
    () => false,
    () => true,
  );
  if (await waitAtMost(ANSWER_LIMIT_MS, failed)) {
    await openWindow();
    return { opened: true, mode: 'window' };
  }
  waitAtMost(LATE_FAILURE_LIMIT_MS, failed)
    .then(async late => {
      if (late) await openWindow();
    })
    .catch(() => {});
  return { opened: true, mode: 'system' };
}
