export { TaskTable } from './task-table.tsx';
