export { build, type ContentInput } from './build.ts';
export { type EvidenceData, type EvidenceOption, evidenceOptions } from './evidence.ts';
export { type ContentType, keyFor, withEvidence } from './slot.ts';
export { styleReferences } from './style-references.ts';
