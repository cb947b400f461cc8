import { isTypingTaken } from '../kit/unsaved-texts.ts';

/** For a click that leaves a round. What was typed into a link is kept; a text that was refused leads the seller back to it. */
export function leaving(go: () => void): () => void {
  return () => {
    if (isTypingTaken()) go();
  };
}
