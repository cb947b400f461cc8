import { useEffect, useRef } from 'react';
import type { Outcome } from '../open-product/index.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import type { Editor } from '../plan-editor/editor.ts';
import { UnreadChannels } from '../unread-channels.tsx';
import { SUITE_PLACE } from './edit-planned-images.ts';

/** What the last click has come to, and what has to be settled before the next one. */
export function Notices({ editor }: { editor: Editor }) {
  const { state, channels } = editor;
  return (
    <>
      <OutcomeInSight outcome={state.outcomes[SUITE_PLACE]} />
      <UnreadChannels channels={channels} />
    </>
  );
}

/** The button is always in sight, and the place of this line may not be. */
export function OutcomeInSight({ outcome }: { outcome?: Outcome }) {
  const line = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (outcome) line.current?.scrollIntoView({ block: 'nearest' });
  }, [outcome]);
  return (
    <div ref={line} hidden={!outcome}>
      <OutcomeLine outcome={outcome} />
    </div>
  );
}
