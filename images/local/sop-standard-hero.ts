import { standardize } from './sop-sku-standardize.ts';
export const standardizeHero: any = standardize;
