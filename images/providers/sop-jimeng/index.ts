export { type JimengCredential, readCredential } from './credential.ts';
export { uploadReferences } from './photo-upload.ts';
export { config } from './settings.ts';
export { body, type QueriedTask, queried, queryTask, signed, submitted } from './visual-api.ts';
