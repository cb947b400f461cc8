export { type JimengCredential, readCredential } from './credential.ts';
export {
  type JimengReference,
  type UploadedReferences,
  type UploadJob,
  uploadReferences,
  validateReferences,
} from './photo-upload.ts';
export { config, type JimengSettings } from './settings.ts';
export type { MakeStorageClient, StorageClient } from './storage-client.ts';
export {
  body,
  call,
  ENDPOINT,
  type QueriedTask,
  queried,
  REQ_KEY,
  signed,
  submitted,
  TaskGoneError,
  type VisualAction,
} from './visual-api.ts';
