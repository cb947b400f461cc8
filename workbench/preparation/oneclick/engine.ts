import type { OneclickSets } from '../../../images/oneclick/index.ts';

/** What a product needs of those who make its main images with one click. */
export type OneclickEngine = Pick<
  OneclickSets,
  'input' | 'has' | 'status' | 'dispatch' | 'budget' | 'markAccepted'
>;
