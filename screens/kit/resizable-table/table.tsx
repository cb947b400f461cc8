import { Table, type TableColumnType, type TableProps } from 'antd';
import { type CSSProperties, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type ColumnWidths, sum, useColumnWidths } from './column-widths.ts';
import { ColumnResizeGrip } from './resize-grip.tsx';
import '../styles/resizable-table.css';

const SELECTION_WIDTH = 36;
const SELECTION_MINIMUM = 32;

export interface ResizableTableProps<R> extends Omit<TableProps<R>, 'columns' | 'tableLayout' | 'scroll'> {
  columns: TableColumnType<R>[];
  /** The widths are stored on this computer under this key. */
  storageKey: string;
  /** One width per column, in pixels and without the selection column. */
  defaults: readonly number[];
  minimums: readonly number[];
  /** Receives a function that returns the reset function. So a `setState` can be given here. */
  onResetReady?: (answerReset: () => () => void) => void;
}

/** A table whose columns the seller can make wider and narrower, by mouse or by keyboard. */
export function ResizableTable<R extends object>({
  columns,
  storageKey,
  defaults,
  minimums,
  rowSelection,
  onResetReady,
  ...table
}: ResizableTableProps<R>) {
  const [wrapper, available] = useAvailableWidth();
  const own = useColumnWidths(
    storageKey,
    rowSelection ? [SELECTION_WIDTH, ...defaults] : defaults,
    rowSelection ? [SELECTION_MINIMUM, ...minimums] : minimums,
    available,
  );
  const { widths, reset } = own;
  const total = sum(widths);
  const first = rowSelection ? 1 : 0;

  useEffect(() => onResetReady?.(() => reset), [onResetReady, reset]);

  return (
    <div ref={wrapper} className="task-table" style={{ '--task-table-width': `${total}px` } as CSSProperties}>
      <Table<R>
        {...table}
        tableLayout="fixed"
        scroll={{ x: total }}
        columns={columns.map((column, index) => ({
          ...column,
          width: widths[first + index],
          title: resizableTitle(column, index, own, first + index),
        }))}
        rowSelection={
          rowSelection && {
            ...rowSelection,
            columnWidth: widths[0],
            columnTitle: selectAll => (
              <>
                {selectionTitle(rowSelection.columnTitle, selectAll)}
                {grip('选择', own, 0)}
              </>
            ),
          }
        }
      />
    </div>
  );
}

function resizableTitle<R>(
  { title }: TableColumnType<R>,
  index: number,
  own: ColumnWidths,
  column: number,
): TableColumnType<R>['title'] {
  const handle = grip(typeof title === 'string' ? title : `第${index + 1}`, own, column);
  return state => (
    <>
      {typeof title === 'function' ? title(state) : title}
      {handle}
    </>
  );
}

function selectionTitle(
  title: ReactNode | ((selectAll: ReactNode) => ReactNode),
  selectAll: ReactNode,
): ReactNode {
  return typeof title === 'function' ? title(selectAll) : (title ?? selectAll);
}

function grip(label: string, { widths, resize, save }: ColumnWidths, column: number): ReactNode {
  return (
    <ColumnResizeGrip
      label={label}
      width={widths[column] ?? 0}
      onResize={width => resize(column, width)}
      onDone={save}
    />
  );
}

/** The width that the columns can use inside the element with this reference. It is 0 until it was measured. */
function useAvailableWidth() {
  const wrapper = useRef<HTMLDivElement>(null);
  const [available, setAvailable] = useState(0);
  // Before the table is first painted. Otherwise its columns would jump.
  useLayoutEffect(() => {
    const element = wrapper.current;
    if (!element) return;
    const measure = () => {
      const inner = element.querySelector('.ant-table-container');
      const width = Number.parseFloat(getComputedStyle(element).width) || 0;
      setAvailable(Math.max(width - (inner ? sideBorders(inner) : 0), 0));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [wrapper, available] as const;
}

function sideBorders(element: Element): number {
  const { borderLeftWidth, borderRightWidth } = getComputedStyle(element);
  return (Number.parseFloat(borderLeftWidth) || 0) + (Number.parseFloat(borderRightWidth) || 0);
}
