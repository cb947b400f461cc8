import type { AnswersOf } from '../../../contract/commands/index.ts';
import type { ImageInstructions } from './index.ts';

/** What the seller writes down for somebody else who draws a product's images. */
export const instructionCommands = {
  'sop.image_prompt': (request, { instructions }) => instructions.answer(request),
} satisfies Partial<AnswersOf<'host', { instructions: ImageInstructions }>>;
