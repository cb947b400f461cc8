import type { Desktop } from '../platform/desktop/index.ts';
import { readJson } from '../platform/files.ts';

const LARGEST_RECORD = 100_000;

/** The seller chooses a file that confirms the claims in SKU texts. Null when the dialog was cancelled. */
export async function chooseConfirmationRecord(
  desktop: Pick<Desktop, 'chooseFiles'>,
): Promise<{ record: unknown } | null> {
  const chosen = await desktop.chooseFiles({
    title: '选择确认记录',
    filters: [{ name: '确认记录', extensions: ['json'] }],
  });
  return chosen?.[0] ? { record: await readJson(chosen[0], { limit: LARGEST_RECORD }) } : null;
}
