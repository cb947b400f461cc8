import config from './sop-image-oneclick.config.json' with { type: 'json' };

/** What the seller or the operator can change: budgets, and what models are told. It is read when the program starts. */
export { config };

/** What a set is expected to cost and to take. */
export const ESTIMATE = { cny: 3.5, minutes: 8 };
export const SLOTS = 10;
