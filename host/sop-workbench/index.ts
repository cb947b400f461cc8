/*
 * Maps each command name to a function that takes the payload and the workbench and returns the
 * answer. Ids pass through jobId before a job is touched. The check and execute commands hand on
 * the revision alone, whereas a draft or a copy request goes on whole.
 */
import { NOT_UNDERSTOOD } from '../../contract/recognized-messages.ts';
import { refuse } from '../../platform/refusal.ts';
import type { WorkbenchAnswers } from '../collaborators.ts';
import { importChosenManifest, importSampleManifest } from './manifest-import.ts';
import { downloadTemplate } from './template-download.ts';

/** The commands on listing jobs. While one of them shows a dialog, work on other jobs continues. */
export const workbenchCommands = {
  'sop.list': ({ rows }, { jobs }) => (rows === true ? jobs.rows() : jobs.list()),
  'sop.get': ({ id }, { jobs }) => jobs.open(jobId(id)),
  'sop.check': ({ id, revision }, { jobs }) => jobs.check(jobId(id), { revision }),
  'sop.execute': ({ id, revision }, { jobs }) => jobs.execute(jobId(id), { revision }),
  'sop.import': (_, workbench) => importChosenManifest(workbench),
  'sop.sample': (_, workbench) => importSampleManifest(workbench),
  'sop.builder_publish_check': (draft, { jobs }) => jobs.checkPublish(draft),
  'sop.builder_sku_copy': (request, { jobs }) => jobs.copySku(request),
  'sop.product_template_download': (wish, workbench) => downloadTemplate(workbench, wish),
} satisfies Partial<WorkbenchAnswers>;

const JOB_ID = /^[a-f0-9]{64}$/;

/**
 * The type is tested first because a pattern turns its argument into text, so an array with one
 * valid id would pass.
 */
export function jobId(id: unknown): string {
  if (typeof id !== 'string' || !JOB_ID.test(id)) throw refuse(NOT_UNDERSTOOD, 400);
  return id;
}
