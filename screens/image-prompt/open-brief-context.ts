import { followedContext } from '../kit/followed-context.ts';
import type { OpenBrief } from './open-brief.ts';

/** The open brief, for all parts of its page. */
export const [OpenBriefContext, useOpenBrief, useOpenBriefPart] = followedContext<OpenBrief>(
  'A part of the image instructions is outside its context.',
);
