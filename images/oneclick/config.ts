import config from './sop-image-oneclick.config.json' with { type: 'json' };

/** What the seller or the operator can change: budgets, and what models are told. It is read when the program starts. */
export { config };

export const SLOTS = 10;

/** All images of a set have this size. */
export const SIDE = 2048;
