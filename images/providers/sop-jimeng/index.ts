export { type JimengCredential, readCredential } from './credential.ts';
export { type JimengReference, uploadReferences, validateReferences } from './photo-upload.ts';
export { config } from './settings.ts';
export { body, call, ENDPOINT, type QueriedTask, queried, REQ_KEY, signed, submitted } from './visual-api.ts';
