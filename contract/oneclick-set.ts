/** A set of ten main images that are made with one click, as the seller sees it. */
export interface OneclickSet extends OneclickBudget {
  /** Missing as long as there is no set. */
  set_id?: string;
  /** "not_started" as long as there is no set. */
  status: string;
  /** What happens now, in words. */
  stage_text: string;
  slots: OneclickSlot[];
  /** What the seller has to settle before anything is made. */
  missing: MissingInput[];
  estimate_cny: number;
  estimate_minutes: number;
  /** The most that the set may cost, and what it has cost. */
  budget_cny: number;
  spent_cny: number;
  /** Something is being made or asked for at this moment. */
  working?: boolean;
  /** Of what the set was made from. */
  input_digest?: string;
  /** The product has changed since. */
  input_changed?: boolean;
}

/** The costs of all sets together, in yuan. */
export interface OneclickBudget {
  /** Spent and reserved. */
  total_cny: number;
  total_cap_cny: number;
  /** Of the image channel whose key pays. */
  channel_name: string;
}

/** One of the ten images. */
export interface OneclickSlot extends OneclickImage {
  id: string;
  versions?: OneclickImage[];
}

/** An image file. All fields are empty or missing until it is made. */
export interface OneclickImage {
  image_path?: string;
  sha256?: string;
  /** A small version as a data URL. */
  preview?: string;
}

export interface MissingInput {
  label: string;
  /** The place on the page where the seller settles it. */
  target: 'plan-basic' | 'plan-copy';
}

/** The texts on one image, as the seller confirms them. */
export interface OneclickCopy {
  id: string;
  title: string;
  subtitle: string;
  labels?: { text: string; action: string }[];
}
