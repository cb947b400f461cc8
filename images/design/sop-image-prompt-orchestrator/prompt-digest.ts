import type { PromptBundle } from '../../../contract/images/model-prompts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';

/** As people and image services count them. */
export function chars(text: string): number {
  let count = 0;
  for (const _ of text) count++;
  return count;
}

/** Changes with the prompt, with its photos, and with everything that it was made from. */
export function promptDigest(
  prompt: string,
  { dependency_refs, reference_bindings }: Pick<PromptBundle, 'dependency_refs' | 'reference_bindings'>,
): string {
  return canonicalDigest({ prompt, dependencies: dependency_refs, bindings: reference_bindings });
}
