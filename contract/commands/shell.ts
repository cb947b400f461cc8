import type { AppInfo, UiErrorRecord } from '../app.ts';
import type { DisplayCommand, DisplayState, Palette } from '../appearance.ts';
import type { MaintenanceRecord, UpdateState, UpdatesDisabled } from '../updates.ts';
import { both, host, type Nothing, page } from './declare.ts';

/** The program itself: its window, its updates, its help, and what the page reports of its own failures. */
export const shellCommands = {
  'app.info': both.toHost<Nothing, AppInfo>(),
  'ui.error.log': page.toHost<UiErrorRecord, { recorded: true }>(),
  'window.theme': page.toHost<{ theme: Palette }, { theme: Palette }>(),
  'window.display': page.toHost<DisplayCommand, DisplayState>(),
  'updates.status': both.toHost<Nothing, UpdateState | UpdatesDisabled>(),
  'updates.check': page.toHost<Nothing, UpdateState | UpdatesDisabled>(),
  'updates.download': page.toHost<Nothing, UpdateState | UpdatesDisabled>(),
  'updates.install': both.toHost<Nothing, UpdateState | UpdatesDisabled>(),
  'help.feishu_pdf': page.toHost<Nothing, { opened: true; mode: 'system' | 'window' }>(),
  'system.update_status': page.toSidecar<Nothing, MaintenanceRecord>(),
  'system.finish_update': page.toSidecar<Nothing, MaintenanceRecord>(),
  'system.ping': host.toSidecar<Nothing, object>(),
  'system.selfcheck': host.toSidecar<Nothing, object>(),
};
