export { openScheduleDialog } from './create-and-cancel.ts';
export { ScheduleCard } from './schedule-card.tsx';
export { ScheduleDialog } from './schedule-dialog.tsx';
