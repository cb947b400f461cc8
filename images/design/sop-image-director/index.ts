export { COMPONENTS } from './content.ts';
export { resolveCountContract, validateCounts } from './count-contract.ts';
export { FRAMEWORKS } from './frameworks.ts';
export { belongsTo, METHODS, ROLE_LABELS } from './roles.ts';
export { build, type DirectorInput } from './suite.ts';
export { validateBundle, validateSlot } from './validate.ts';
export { withTexts } from './with-texts.ts';
