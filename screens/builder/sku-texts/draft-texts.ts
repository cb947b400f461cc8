import type { Draft } from '../../../contract/listings/drafts.ts';
import type { BuilderSkuCopyAction, DraftWithCopy } from '../../../contract/skus/texts.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { NO_LIMIT, READ_LIMIT, type TimeLimit } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import type { RunAction } from '../draft-editor/index.ts';
import type { DraftHost, RunSkuCopy, SkuCopyCommand, SkuCopyContent, SkuCopyJob } from './product.ts';

/** The SKU texts of a draft in the listing builder. */

/** For changes of the texts. The table above shows what has become of them. */
const CHANGE_LIMIT: TimeLimit = {
  unanswered: '结果未知：规格文字可能已经修改。请先看上方表格，没有改再试一次。',
};

const LIMITS: Partial<Record<SkuCopyCommand, TimeLimit>> = {
  'sop.preparation_sku_copy_preview': READ_LIMIT,
  // A model may take long, and so may the choice of a file.
  'sop.preparation_sku_copy_candidates': NO_LIMIT,
  'sop.preparation_sku_claims_import': NO_LIMIT,
};

export function readDraftTexts(builder_id: string): Promise<DraftWithCopy> {
  return invokeInBackground('sop.builder_sku_copy', { builder_id }, READ_LIMIT) as Promise<DraftWithCopy>;
}

/** Sends the requests of the editor. `take` gets what is known about the texts after each change. */
export function draftTextsRunner({ act, accept }: DraftHost, take: (job: SkuCopyJob) => void): RunSkuCopy {
  const run = async <T extends SkuCopyCommand>(type: T, content: SkuCopyContent<T>): Promise<unknown> => {
    if (type === 'sop.preparation_sku_copy_candidates') {
      // Only the save needs the whole page. The seller can go on while the model writes.
      const saved = await whenSaved(act, ({ id }) => readDraftTexts(id));
      return saved && send(type, content, saved);
    }
    return whenSaved(act, async ({ id }) => {
      const before = await readDraftTexts(id);
      if (type === 'sop.preparation_sku_copy_preview') return send(type, content, before);
      const [sent] = await Promise.allSettled([send(type, content, before)]);
      const stored = () => invokeInBackground('builder.get', { id });
      // Without the new revision, the page couldn't save the seller's next edit. So it asks once more.
      accept(await stored().catch(stored));
      if (sent.status === 'fulfilled') {
        // Null when the seller has cancelled.
        if (sent.value) take(sent.value as DraftWithCopy);
        return sent.value;
      }
      const now = await readDraftTexts(id);
      take(now);
      // When only the answer was lost, the draft shows that the work was done.
      if (leavesDoubt(failureText(sent.reason)) && hasChanged(before, now)) return now;
      throw sent.reason;
    });
  };
  return run as RunSkuCopy;
}

/** Does a task when the draft is saved. The editor shows why it has failed, and not the page. */
async function whenSaved<R>(act: RunAction, task: (draft: Draft) => Promise<R>): Promise<R | undefined> {
  const ended = await act(draft =>
    task(draft).then(
      answer => ({ answer }),
      failure => ({ failure }),
    ),
  );
  if (ended && 'failure' in ended) throw ended.failure;
  return ended?.answer;
}

function send<T extends SkuCopyCommand>(
  type: T,
  content: SkuCopyContent<T>,
  { id, revision, preparation }: DraftWithCopy,
): Promise<unknown> {
  const action = type.replace('sop.preparation_', '') as BuilderSkuCopyAction;
  const shown = { builder_id: id, revision, preparation_revision: preparation.revision };
  return invokeInBackground(
    'sop.builder_sku_copy',
    { ...content, action, ...shown },
    LIMITS[type] ?? CHANGE_LIMIT,
  );
}

function hasChanged(before: DraftWithCopy, now: DraftWithCopy): boolean {
  return now.revision !== before.revision || now.preparation.revision !== before.preparation.revision;
}
