import type { LoggedOut } from '../listings/link-preview.ts';
import type { UploadedFile } from '../products/template.ts';
import type { SourcingStatus } from '../sourcing/offers.ts';
import type { PreviewPatch, SourcingPreview, SourcingSettings } from '../sourcing/preview.ts';
import type {
  GenerationAnswer,
  RecordPage,
  RecordQuery,
  RecordToSave,
  SourcingRecord,
  TemplateOrder,
} from '../sourcing/records.ts';
import { both, type Nothing, page } from './declare.ts';

/** Offers of the wholesale market 1688: they are read, shown in a preview, and queued for product plans. */
export const sourcing1688Commands = {
  /** Opens the window in which the seller searches, or an offer there. */
  'sourcing1688.open': page.toHost<{ url?: string }, SourcingStatus>(),
  'sourcing1688.status': page.toHost<Nothing, SourcingStatus>(),
  'sourcing1688.logout': page.toHost<Nothing, LoggedOut>(),
  'sourcing1688.preview': page.toHost<{ record_id?: string; id?: string }, SourcingPreview>(),
  /** What the seller changes of a record is stored at once. */
  'sourcing1688.preview_update': page.toHost<{ record_id: string; preview: PreviewPatch }, SourcingPreview>(),
  'sourcing1688.generate': page.toHost<
    { record_id: string; preview?: PreviewPatch; queue_action?: 'retry' },
    GenerationAnswer
  >(),
  'sourcing1688.skip': page.toHost<{ record_id: string; queue_action?: 'cancel' }, { skipped: true }>(),
  'sourcing1688.settings_get': both.toSidecar<Nothing, SourcingSettings>(),
  'sourcing1688.settings_save': both.toSidecar<SourcingSettings, SourcingSettings>(),
  'sourcing1688.records_list': both.toBoth<RecordQuery, RecordPage>(),
  'sourcing1688.record_get': both.toBoth<{ id: string }, SourcingRecord>(),

  // No page sends the following yet.
  'sourcing1688.read_current': page.toHost<Nothing, SourcingPreview>(),
  'sourcing1688.batch_start': page.toHost<{ urls: string[] }, { started: true; count: number }>(),
  'sourcing1688.batch_stop': page.toHost<Nothing, { stopped: true; retained: number }>(),
  'sourcing1688.batch_resume': page.toHost<Nothing, { resumed: true }>(),
  'sourcing1688.record_save': both.toSidecar<RecordToSave, SourcingRecord>(),
  'sourcing1688.record_delete': page.toSidecar<{ id: string }, void>(),
  'sourcing1688.category_preference_save': both.toSidecar<
    { source_category: string; selected_path: string },
    void
  >(),
  'sourcing1688.template_create': both.toSidecar<TemplateOrder, UploadedFile>(),
};
