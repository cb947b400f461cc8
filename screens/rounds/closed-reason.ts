import { useContext } from 'react';
import type { MultiLinkPlanState } from '../../contract/rounds/state.ts';
import { ClosedReasonContext } from '../kit/actions/index.ts';

/** Why a round can't be changed now. Empty when it can. A frozen one has nothing with which it could be changed. */
export function roundClosedReason({ source_blocked, source_notice }: MultiLinkPlanState): string {
  return source_blocked ? source_notice || '商品资料有变化，现在不能修改' : '';
}

/** Whether the link around a component can't be changed now. */
export function useIsClosed(): boolean {
  return useContext(ClosedReasonContext) !== '';
}
