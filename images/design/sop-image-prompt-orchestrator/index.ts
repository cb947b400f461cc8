import type { PromptBundle } from '../../../contract/images/model-prompts.ts';
import { budgetedPrompt } from './budgeted-prompt.ts';
import type { PromptContext } from './context.ts';
import { designedPrompt } from './designed-prompt.ts';

export { buildContext } from './context.ts';
export { strategyFor } from './image-kinds.ts';
export { type PromptInput, promptProduct } from './product.ts';
export { VERSION } from './version.ts';

/**
 * What an image model is told about an image. A second attempt passes the bundle of the first one: what that said stays
 * word for word, and only what has to be better is added.
 */
export function buildPrompt(context: PromptContext & { base_prompt_bundle?: PromptBundle }): PromptBundle {
  const { slot, input } = context;
  const isDesigned = [slot, slot.recipe, input].some(part => part?.image_system_version === 2);
  return isDesigned
    ? designedPrompt(context, context.base_prompt_bundle)
    : budgetedPrompt(context, context.base_prompt_bundle);
}
