export const UPDATE_PHASES = [
  'idle',
  'checking',
  'available',
  'current',
  'downloading',
  'downloaded',
  'installing',
  'error',
] as const;
export type UpdatePhase = (typeof UPDATE_PHASES)[number];

export interface UpdateState {
  phase: UpdatePhase;
  /** Of the offered or downloaded update; empty until one is known. */
  version: string;
  notes: string;
  percent: number;
  error: string;
}

/** While maintenance is on after an update, schedules and automatic recovery stand still. */
export interface MaintenanceRecord {
  maintenance: boolean;
  message?: string;
}
