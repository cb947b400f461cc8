export { edit, rebindStyles } from './edit.ts';
export { type EvidenceData, evidenceOptions } from './possible-texts.ts';
export { type ContentType, contentType, keyFor, referencesOf, withEvidence } from './slot.ts';
export { styleReferences } from './style-references.ts';
export { validateBundle } from './validate-bundle.ts';
export { validateSlot } from './validate-slot.ts';
export { build, type ContentInput, numbered, supportOf } from './which-template-images.ts';
