/** What helps a seller to place a product: its category, a product to measure it by, and the store's own demands. */
export { benchmarkProfile, saveBenchmark } from './benchmark.ts';
export { platformQualificationObservation } from './certificates.ts';
export { context, normalizeClassification } from './proposed-categories.ts';
