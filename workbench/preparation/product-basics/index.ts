/** What helps a seller to place a product: its category, a product to measure it by, and the store's own demands. */
export { benchmarkProfile, saveBenchmark } from './benchmark.ts';
export { context, normalizeClassification } from './classification.ts';
export { platformQualificationObservation } from './qualification.ts';
