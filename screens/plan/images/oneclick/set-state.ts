import type { OneclickCopy, OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import type { RecognizedIntake } from '../../../../contract/products/photo-recognition.ts';
import type { Outcome } from '../../open-product/index.ts';

/** What a click has begun. Until it has ended, no other one begins. */
export type Doing =
  'recognizing' | 'confirming' | 'planning' | 'starting' | 'editing' | 'choosing' | 'accepting';

/** What the seller wants of the next set. */
export interface Wishes {
  /** To read the texts before any image is made. */
  readTexts: boolean;
  /** To judge one image before the others are made. */
  sample: boolean;
}

/** The texts on one image, as far as the seller has typed them. */
export type TypedCopy = Partial<Pick<OneclickCopy, 'title' | 'subtitle'>>;

export interface SetState {
  /** As it was last answered. Undefined until it was read. */
  set?: OneclickSet;
  /** Why the last read has failed. */
  readFailure?: string;
  doing?: Doing;
  /** When that has begun, in milliseconds since the epoch. */
  since: number;
  stopping?: 'pause' | 'cancel';
  /** How the last click has failed, and what it had begun. */
  failure?: Outcome & { of?: Doing };
  wishes: Wishes;
  /** The most that a set with a sample may cost, in yuan. Null is an empty field, and undefined one that nobody has changed. */
  budget?: number | null;
  /** By the ids of the images. */
  copy: Readonly<Record<string, TypedCopy>>;
  /** Whether the seller wants an image, until the host has answered that. */
  choices: Readonly<Record<string, { selected: boolean }>>;
  /** What was recognised on the photos, as long as the seller hasn't confirmed it. */
  receipt?: RecognizedIntake;
  /** They are about to. */
  isConfirming: boolean;
  /** The section of the page that the seller has opened. Without one, it follows from the set. */
  opened?: 'oneclick' | 'planned';
}
