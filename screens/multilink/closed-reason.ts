import type { MultiLinkPlanState } from '../../contract/rounds/state.ts';
import { useRound } from './use-round.ts';

/** Why a link can't be changed now. Empty when it can. */
export function useClosedReason(linkId: string): string {
  return useRound(
    round =>
      roundClosedReason(round) ||
      (round.links.some(({ link_id, active }) => link_id === linkId && !active)
        ? '链接已停用，恢复后才能修改'
        : ''),
  );
}

/** The same for the whole round. */
export function roundClosedReason({ frozen, source_blocked, source_notice }: MultiLinkPlanState): string {
  if (frozen) return '这些链接已经上架，不能再修改';
  return source_blocked ? source_notice || '商品资料有变化，现在不能修改' : '';
}
