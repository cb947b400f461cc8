/** Designs the images of a product together. `suite.ts` shows how a suite comes about. */

export { belongsTo } from './fact-topics.ts';
export { resolveCountContract, validateCounts } from './how-many-images.ts';
export { plannedLines } from './readable-lines.ts';
export { withTexts } from './replace-texts.ts';
export { build, type DirectorInput } from './suite.ts';
export { validateBundle, validateSlot } from './validate.ts';
