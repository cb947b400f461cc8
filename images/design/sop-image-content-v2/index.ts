export { edit, rebindStyles } from './edit.ts';
export { type ContentType, contentType, keyFor, referencesOf, withEvidence } from './one-image.ts';
export { type EvidenceData, evidenceOptions } from './possible-texts.ts';
export { styleReferences } from './style-references.ts';
export { build, type ContentInput, numbered, supportOf } from './template-images.ts';
export { validateBundle } from './validate-bundle.ts';
export { validateSlot } from './validate-image.ts';
