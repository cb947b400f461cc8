import type { TextStatus } from '../../contract/rounds/state.ts';
import { slotState } from '../../contract/rounds/state.ts';
import type { StoredLink } from './records.ts';

/** What the table of the day shows of a link. */
export interface LinkSummary {
  display_index: number;
  active: boolean;
  /** Empty until there is one. */
  title: string;
  /** What it lacks before it can be published, for the seller. Empty when nothing does. */
  blocker: string;
  /** Something of it is being made, or comes by itself. */
  generating: boolean;
}

export function summaryOf(link: StoredLink): LinkSummary {
  const { display_index, active, title, sku, begun } = link;
  return {
    display_index,
    active,
    title: title.current_title,
    blocker: blockerOf(link),
    generating:
      active &&
      (isTitleOpen(link) || (begun.includes('sku') && isOpen(sku.status)) || flowOf(link) === 'running'),
  };
}

function blockerOf(link: StoredLink): string {
  const { title, images, sku } = link;
  const missing = images.slots.filter(slot => !slot.current_version_id).length;
  // Of an image that never came, nobody can say whether it comes. The one before is good enough.
  const isChanging = images.changes.some(
    ({ version_id, request }) => version_id !== '' || request.state === 'generating',
  );
  if (!title.current_title) return '还没有标题';
  // It would come after the start, when nothing may change any more.
  if (isTitleOpen(link)) return '标题还在重写';
  if (missing > 0) return `还缺 ${missing} 张主图`;
  if (sku.status.status === 'failed') return 'SKU文案没有写成';
  if (sku.status.status !== 'completed') return '还没有SKU文案';
  return isChanging || title.staged !== undefined || sku.staged ? '有修改还没有采用' : '';
}

/** Whether a component still comes by itself, once it was asked for. */
export function isOpen({ status }: TextStatus): boolean {
  return status === 'waiting' || status === 'generating';
}

export function isTitleOpen({ title, begun }: StoredLink): boolean {
  return begun.includes('title') && isOpen(title.status);
}

/** A pause ends with the last image that waits for it. */
export function flowOf({ images, begun }: StoredLink): 'idle' | 'running' | 'paused' {
  const open = images.slots.some(
    slot => slotState(slot) === 'generating' || (slotState(slot) === 'waiting' && begun.includes('images')),
  );
  if (!open) return 'idle';
  return images.paused ? 'paused' : 'running';
}
