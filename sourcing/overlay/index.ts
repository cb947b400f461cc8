import type { SourcingStatus } from '../../contract/offers.ts';
import type { SourcingSettings } from '../../contract/sourcing-preview.ts';
import type { SourcingEvent } from '../../contract/sourcing-records.ts';
import type { ForeignWindow } from '../../platform/desktop/foreign-window.ts';

export interface Overlay {
  install(window: ForeignWindow): Promise<void>;
  remove(): void;
}

export function createOverlay(_: {
  settings(): Promise<SourcingSettings>;
  saveFilters(filters: SourcingSettings['filters']): Promise<void>;
  generated(): Promise<ReadonlySet<string>>;
  status(): Promise<SourcingStatus>;
  carryOut(action: 'collect' | 'batch' | 'stop' | 'resume' | 'logout', urls: string[]): Promise<unknown>;
  tell(event: SourcingEvent): void;
}): Overlay {
  return { async install() {}, remove() {} };
}
