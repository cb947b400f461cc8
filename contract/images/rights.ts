/** What is known about the right to use the pictures of an image model. */

export const RIGHTS_STATUSES = ['unverified', 'verified', 'restricted', 'unknown'] as const;
export type RightsStatus = (typeof RIGHTS_STATUSES)[number];

export const REFERENCE_STATUSES = ['evidence_unavailable', 'declared', 'verified', 'restricted'] as const;
export type ReferenceStatus = (typeof REFERENCE_STATUSES)[number];

/** A model as a channel reaches it. */
export interface RightsIdentity {
  /** Of the image channel. */
  profile_id: string;
  provider: string;
  service: string;
  model: string;
  model_version: string;
}

export interface ImageRights extends RightsIdentity {
  public_terms: RightsEvidence;
  /** The account or the contract that the model is used under. */
  account_basis: string;
  code_license: License;
  model_weights_license: License;
  commercial_use_status: RightsStatus;
  commercial_evidence: RightsEvidence;
  reference_rights: ReferenceRight[];
}

/** Where something was read, when, and what it says. Nothing of it has to be known. */
export interface RightsEvidence {
  source_ref: string;
  verified_at: string | null;
  basis: string;
}

export interface License extends RightsEvidence {
  status: RightsStatus;
}

/** The right to give a photo to the model. */
export interface ReferenceRight {
  source_sha256: string;
  status: ReferenceStatus;
  evidence_ref: string;
  basis: string;
  verified_at: string | null;
}

/** The rights as they were at a time. They never change: what is learned later is the next revision. */
export interface RightsSnapshot extends ImageRights {
  version: 1;
  /** Counts from 1 for each model. */
  revision: number;
  created_at: string;
  /** Of all other fields. */
  digest: string;
}

/** What an image plan keeps of the rights that it was made with. */
export interface RightsBinding extends RightsIdentity {
  revision: number;
  digest: string;
  snapshot: RightsSnapshot;
  reference_rights: BoundRight[];
}

/** What is known about the right to use one of the plan's photos. */
export type BoundRight = {
  source_id: string;
  source_sha256: string;
  status: ReferenceStatus;
} & Partial<ReferenceRight>;
