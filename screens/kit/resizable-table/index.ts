export { scaleColumnWidths } from './column-widths.ts';
export { ResizableTable, type ResizableTableProps } from './table.tsx';
