import type { RunFilter, RunRecord } from '../runs.ts';
import type { ThumbnailReply, ThumbnailRequest } from '../tasks.ts';
import { both, page } from './declare.ts';

/** Publish tasks, their schedules, and the records of past runs. */
export const tasksCommands = {
  'tasks.sync': both('sidecar'),
  'tasks.list': both('sidecar'),
  'tasks.status': both('sidecar'),
  'tasks.prechecks': page('sidecar'),
  'tasks.precheck': page('sidecar'),
  'tasks.validate': both('sidecar'),
  'tasks.run': both('sidecar'),
  'tasks.restart': page('sidecar'),
  'tasks.dismiss': page('sidecar'),
  'tasks.pause': page('sidecar'),
  'tasks.resume': page('sidecar'),
  'tasks.stop': page('sidecar'),
  'tasks.manual_status': page('sidecar'),
  'tasks.sku_details': both('sidecar'),
  'tasks.thumbnail': page<ThumbnailRequest, ThumbnailReply>('sidecar'),
  'tasks.schedule.list': page('sidecar'),
  'tasks.schedule.create': page('sidecar'),
  'tasks.schedule.cancel': page('sidecar'),
  'tasks.schedule.confirm': page('sidecar'),
  'tasks.multi_link': both('host'),
  'runs.list': page<RunFilter, RunRecord[]>('sidecar'),
  'runs.get': both<{ id: string }, RunRecord | null>('sidecar'),
  'runs.export': page<Omit<RunFilter, 'limit' | 'offset'>, { count: number; path: string }>('sidecar'),
};
