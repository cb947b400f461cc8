import { followedContext } from '../kit/followed-context.ts';
import type { Assistant } from './assistant.ts';

/** The conversation, for all parts of its page. `useAssistantPart` draws a component only when the chosen part has changed. */
export const [AssistantContext, useAssistant, useAssistantPart] = followedContext<Assistant>(
  'A part of the assistant page is outside its context.',
);
