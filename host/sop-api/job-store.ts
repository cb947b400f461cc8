/*
 * Opens the file of listing jobs as a general record store, and gives it a name, a precaution and
 * the last part of `PARTS_FOLDER` as its folder.
 */
import { basename } from 'node:path';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { openRecordStore, type RecordStore } from '../../platform/record-store.ts';
import { PARTS_FOLDER } from '../../workbench/preparation/part-files.ts';

export type JobStore = RecordStore<ListingJob>;

/** All listing jobs. */
export function openJobStore(path: string): Promise<JobStore> {
  return openRecordStore(path, {
    name: '接入任务',
    precaution: '在店铺后台核对已上架的商品，以免重复上架',
    folder: basename(PARTS_FOLDER),
  });
}
