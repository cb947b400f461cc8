import { planCompletion } from '../completion.ts';
import type { Editor, EditorPart } from './editor.ts';
import { unsavedPlace } from './unsaved.ts';

/** What the seller still has to do in the parts of the plan editor. Those that are settled say nothing. */
export function openParts({
  job,
  facts,
  state,
}: Pick<Editor, 'job' | 'facts' | 'state'>): Partial<Record<EditorPart, string>> {
  const { plan, isOtherStrategy, isAdopted, policy, blocking, openHits } = facts;
  const unsaved = unsavedPlace({ job, unsaved: state.unsaved });
  const own = unsaved && { [unsaved.part]: '未保存' };
  if (isOtherStrategy) return { contents: '待重做' };
  if (!plan || isAdopted) return { ...own };
  if (!policy.auto_task_generation)
    return { ...(!planCompletion(job).canCreateTask && { check: '待处理' }), ...own };
  const isSkuOpen = blocking.some(({ section }) => section === 'sku');
  return {
    ...(isSkuOpen && { sku: '待处理' }),
    ...(blocking.length > 0 ? { check: '待处理' } : openHits.length > 0 && { check: '待确认' }),
    ...own,
  };
}
