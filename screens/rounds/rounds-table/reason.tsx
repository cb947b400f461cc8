import type { RoundPhase } from '../../../contract/rounds/publishing.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { ROUND_PHASE_TONES } from './state-labels.ts';

/** Why something has come to this state. The whole text is the tooltip. */
export function Reason({ state, text }: { state: RoundPhase; text: string }) {
  const reason = userErrorText(text);
  return (
    <div
      className="round-reason"
      style={{ color: `var(--result-${ROUND_PHASE_TONES[state]})` }}
      title={reason}
    >
      {reason}
    </div>
  );
}
