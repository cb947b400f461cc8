import { useState } from 'react';
import { closedReason } from '../../sections/closed-reason.ts';
import { ChangedImage } from './changed-image.tsx';
import { OneClickIntakePanel } from './facts/index.tsx';
import { Foot } from './foot.tsx';
import { Notice } from './notice.tsx';
import type { SetProps } from './open-sets.ts';
import { Places } from './places.tsx';
import { Settings } from './settings.tsx';
import { hasSettings, isEditing, isFinished, standingOf } from './standing.ts';
import { Texts } from './texts.tsx';

/** What the seller sees below the line of a set. It follows from how far the set is. */
export function Contents({ areSettingsOpen, ...shared }: SetProps & { areSettingsOpen: boolean }) {
  const { own, state, set, editor } = shared;
  const { doing, receipt, wishes } = state;
  /** The id of the image that is open in the drawer. */
  const [changed, change] = useState<string>();
  // Once the product is being published, its images can only be looked at.
  const isClosed = closedReason(editor.state) !== '';
  const standing = standingOf(state);
  return (
    <>
      {set.working && !isEditing(set) && set.slots.length > 0 && (
        <progress
          className="progress"
          value={set.slots.filter(isFinished).length / set.slots.length}
          aria-label="已完成的图片"
        />
      )}
      {areSettingsOpen && !isClosed && hasSettings(state) && <Settings {...shared} />}
      {!isClosed && <Notice {...shared} />}
      {standing === 'confirming' && receipt && (
        <OneClickIntakePanel
          job={editor.job}
          receipt={receipt}
          busy={doing !== undefined}
          retryRequired={receipt.retry_required || receipt.failed}
          showsTexts={wishes.readTexts}
          onRetry={() => void own.recognizeAgain()}
          onCancel={own.postpone}
          onConfirm={values => void own.confirmPhotos(values)}
        />
      )}
      {standing === 'texts' && <Texts {...shared} />}
      {(standing === 'images' || standing === 'accepted') && (
        <Places {...shared} isClosed={isClosed} change={change} />
      )}
      {!isClosed && <Foot {...shared} />}
      <ChangedImage {...shared} chosen={changed} close={() => change(undefined)} />
    </>
  );
}
