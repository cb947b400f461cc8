/*
 * Renders the controls that narrow the task list: a search field, a button that opens the filter
 * panel, and the panel with its store and phase selects. The filter values live on the board,
 * where the controls read them through useBoard and change them through applyTaskFilter. Text that
 * an input method is still composing is held locally until the word is finished. Search, selects
 * and reset are disabled unless the board is idle, while the toggle keeps working.
 */
import { FilterOutlined, SearchOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import { useState } from 'react';
import { storeLabel } from '../../contract/stores.ts';
import { TASK_PHASE_LABELS, type TaskPhase } from '../../contract/task-phases.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { isIdle } from './allowed-actions.ts';
import type { BoardState } from './board/index.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

/**
 * Object.entries types its keys as plain strings, hence the cast. The options follow the key order
 * of TASK_PHASE_LABELS.
 */
const PHASES = Object.entries(TASK_PHASE_LABELS).map(([value, label]) => ({
  value: value as TaskPhase,
  label,
}));

/**
 * An empty string means no restriction. Reset applies the whole object, so it clears the search
 * text along with both selects.
 */
export const NO_FILTER = { taskQuery: '', storeFilter: '', phaseFilter: '' } as const;

export function TaskSearch() {
  const board = useTaskBoard();
  const taskQuery = useBoard(state => state.taskQuery);
  const idle = useBoard(isIdle);
  const reason = useBoard(state => state.startBlockedReason);
  // While an input method is still changing letters into a word, no title contains them.
  const [composed, compose] = useState<string | null>(null);
  return (
    <Input
      className="task-search"
      aria-label="搜索任务"
      prefix={<SearchOutlined aria-hidden />}
      placeholder="搜索任务编号、商品编码或标题"
      title={idle ? undefined : reason}
      allowClear
      disabled={!idle}
      value={composed ?? taskQuery}
      onChange={({ target, nativeEvent }) => {
        // The input is controlled, so letters that don't go to the board must be kept in composed,
        // or React would put the old query back into the field.
        if ((nativeEvent as InputEvent).isComposing) compose(target.value);
        else board.applyTaskFilter({ taskQuery: target.value });
      }}
      onCompositionEnd={({ currentTarget }) => {
        // It has to be null and not '', because composed ?? taskQuery would show an empty string
        // as the text.
        compose(null);
        board.applyTaskFilter({ taskQuery: currentTarget.value });
      }}
    />
  );
}

export function FilterToggle({ open, toggle }: { open: boolean; toggle(): void }) {
  const filtered = useBoard(isFiltered);
  return (
    <ActionButton
      icon={<FilterOutlined />}
      aria-label={filtered ? '筛选（已设置条件）' : '筛选'}
      aria-expanded={open}
      onClick={toggle}
    >
      筛选{filtered && ' · 已设'}
    </ActionButton>
  );
}

export function TaskFilterPanel() {
  const board = useTaskBoard();
  const stores = useBoard(state => state.storeOptions);
  // The board says '' for no choice, but Select would take '' as a value and hide its placeholder.
  // So the panel passes null, and turns the undefined of a cleared select back into ''.
  const storeFilter = useBoard(state => state.storeFilter);
  const phaseFilter = useBoard(state => state.phaseFilter);
  const idle = useBoard(isIdle);
  const reason = useBoard(state => state.startBlockedReason);
  return (
    <div className="controls task-filters">
      <Select
        aria-label="按店铺筛选"
        placeholder="全部店铺"
        allowClear
        disabled={!idle}
        showSearch={{ optionFilterProp: 'label' }}
        options={stores.map(store => ({
          value: store.record_id,
          label: storeLabel(store) || store.record_id,
        }))}
        value={storeFilter || null}
        onChange={store => board.applyTaskFilter({ storeFilter: store ?? '' })}
      />
      <Select
        aria-label="按阶段筛选"
        placeholder="全部阶段"
        allowClear
        disabled={!idle}
        options={PHASES}
        value={phaseFilter || null}
        onChange={phase => board.applyTaskFilter({ phaseFilter: phase ?? '' })}
      />
      <ActionButton disabled={!idle} disabledReason={reason} onClick={() => board.applyTaskFilter(NO_FILTER)}>
        重置筛选
      </ActionButton>
      <span className="hint">已上架的商品默认不显示，选择阶段“已上架”即可查看。</span>
    </div>
  );
}

/**
 * The search text doesn't count: with 杯 in the search field and both selects empty, the toggle
 * still reads 筛选.
 */
function isFiltered({ storeFilter, phaseFilter }: BoardState): boolean {
  return storeFilter !== '' || phaseFilter !== '';
}
