import type { ImageProfile } from '../../contract/image-profiles.ts';

/** The image channels that the seller has set up. */
export async function readProfiles(_root: string): Promise<ImageProfile[]> {
  throw new Error('not built yet');
}

/** The channel with its key. Undefined when one of them is missing. */
export async function findUsableProfile(_root: string, _id: unknown): Promise<ImageProfile | undefined> {
  throw new Error('not built yet');
}

/** Whether the key of a channel is there. */
export function hasKey(_root: string, _profile: Pick<ImageProfile, 'id'>): boolean {
  throw new Error('not built yet');
}
