const UPDATE_PHASES = [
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

/** What a marketing test version says of its updates: it has none. */
export interface UpdatesDisabled {
  status: 'disabled';
  message: string;
}

/** After an update, schedules and automatic recovery wait until the maintenance is over. */
export interface MaintenanceRecord {
  maintenance: boolean;
  message?: string;
}

/** Systems differ in how many parts they give a version: 1.2.0.0 is 1.2. */
export function isSameVersion(one: string, other: string): boolean {
  const significant = (version: string) => version.replace(/(?:\.0+)+$/, '');
  return significant(one) === significant(other);
}
