import type { Desktop } from '../platform/desktop/index.ts';
import { readJson } from '../platform/files.ts';

const LIMIT = 100_000;

/** Has the user choose the record that confirms the claims of SKU texts; null when the dialog was cancelled. */
export async function chooseConfirmationRecord(
  desktop: Pick<Desktop, 'chooseFiles'>,
): Promise<{ record: unknown } | null> {
  const chosen = await desktop.chooseFiles({
    title: '选择确认记录',
    filters: [{ name: '确认记录', extensions: ['json'] }],
  });
  return chosen?.[0] ? { record: await readJson(chosen[0], { limit: LIMIT }) } : null;
}
