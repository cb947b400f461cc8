import type { AppInfo, UiErrorRecord } from '../app.ts';
import type { DisplayCommand, DisplayState, Palette } from '../appearance.ts';
import type { MaintenanceRecord, UpdateState } from '../updates.ts';
import { both, host, type Nothing, page } from './declare.ts';

/** The program itself: its window, its updates, its help, and what the page reports of its own failures. */
export const shellCommands = {
  'app.info': both<Nothing, AppInfo>('host'),
  'ui.error.log': page<UiErrorRecord, { recorded: true }>('host'),
  'window.theme': page<{ theme: Palette }, { theme: Palette }>('host'),
  'window.display': page<DisplayCommand, DisplayState>('host'),
  'updates.status': both<Nothing, UpdateState>('host'),
  'updates.check': page<Nothing, UpdateState>('host'),
  'updates.download': page<Nothing, UpdateState>('host'),
  'updates.install': both<Nothing, UpdateState>('host'),
  'help.feishu_pdf': page<Nothing, { opened: true; mode: 'system' | 'window' }>('host'),
  'system.update_status': page<Nothing, MaintenanceRecord>('sidecar'),
  'system.finish_update': page<Nothing, MaintenanceRecord>('sidecar'),
  'system.ping': host<Nothing, object>('sidecar'),
  'system.selfcheck': host<Nothing, object>('sidecar'),
};
