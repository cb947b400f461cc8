import type { DisplayState } from './appearance.ts';
import type { UpdateState } from './updates.ts';

/** What the host sends the page on each channel. */
export interface ChannelMessages {
  'sidecar:event': SidecarEvent;
  'updates:event': UpdateState;
  'window:display': DisplayState;
}
export type EventChannel = keyof ChannelMessages;

/** A message that nobody asked for. Its fields stand beside `type`. */
export interface SidecarEvent {
  type?: string;
  [field: string]: unknown;
}

/** How far the work that is under way has come. */
export interface ProgressEvent extends SidecarEvent {
  stage?: string;
  state?: string;
  message?: string;
  /** 0 to 100. */
  progress?: number;
  /** True while anything is being published, whichever batch the message is about. */
  execution_live?: boolean;
  error?: string;
  detail?: string;
}

export interface SharedDataConflict {
  places: string[];
  kind: string;
  subject: string;
  reason: string;
  values: Record<string, unknown>[];
  owners: string[][];
}

/** The host says so when a run of the sidecar is over: whatever was under way in it is no more. */
export const SIDECAR_OVER = 'sidecar.over';

const NOT_PROGRESS = ['agent.delta', 'shared_data.conflict', 'commander.ui_request'];

/** Whether a message tells how the work goes; everything else leaves the status as it is. */
export function isProgress(event: SidecarEvent): event is ProgressEvent {
  const type = String(event.type ?? '');
  if (NOT_PROGRESS.includes(type) || type.startsWith('sourcing1688.')) return false;
  const told = [event.stage, event.state, event.message].filter(text => text !== undefined && text !== null);
  return told.length > 0 && told.every(text => typeof text === 'string');
}
