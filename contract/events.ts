import type { DisplayState } from './appearance.ts';
import type { UpdateState } from './updates.ts';

/** What the host sends the page on each channel. */
export interface ChannelMessages {
  'sidecar:event': SidecarEvent;
  'updates:event': UpdateState;
  'window:display': DisplayState;
}
export type EventChannel = keyof ChannelMessages;

/** A message that is no answer to a request. Its fields stand beside `type`. */
export interface SidecarEvent {
  type?: string;
  [field: string]: unknown;
}

/** The progress of the work that is running. */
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

/** The host sends this event when the sidecar has ended. All work that was running in it has ended, too. */
export const SIDECAR_OVER = 'sidecar.over';

const NOT_PROGRESS = ['agent.delta', 'shared_data.conflict', 'commander.ui_request'];

/** Whether a message reports progress. All other messages leave the status on screen as it is. */
export function isProgress(event: SidecarEvent): event is ProgressEvent {
  const type = String(event.type ?? '');
  if (NOT_PROGRESS.includes(type) || type.startsWith('sourcing1688.')) return false;
  const told = [event.stage, event.state, event.message].filter(text => text !== undefined && text !== null);
  return told.length > 0 && told.every(text => typeof text === 'string');
}
