import type { MaterialOptions } from '../../contract/materials.ts';

/** What stands there at first. */
export const USUAL_OPTIONS: MaterialOptions = { width: 800, height: 800, quality: 85, watermark: '' };
