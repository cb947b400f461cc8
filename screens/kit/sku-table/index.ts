/** What tables with a row of fields for each SKU are made of. A full one has hundreds of fields. */
export { goDown, goSideways } from './keyboard.ts';
export { describedCell, TextCell } from './text-cell.tsx';
export { TickAll } from './tick-all.tsx';
