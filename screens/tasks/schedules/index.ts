export { ScheduleCard } from './schedule-card.tsx';
export { ScheduleDialog } from './schedule-dialog.tsx';
export { openScheduleDialog } from './schedules.ts';
