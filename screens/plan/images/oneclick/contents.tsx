import { useState } from 'react';
import { closedReason } from '../../sections/closed-reason.ts';
import { ChangedImage } from './changed-image.tsx';
import { Foot } from './confirm-bar.tsx';
import type { SetProps } from './open-sets.ts';
import { OneClickIntakePanel } from './photo-facts/index.tsx';
import { hasSettings, isEditing, isFinished, standingOf } from './set-phases.ts';
import { Settings } from './settings.tsx';
import { Places } from './ten-images.tsx';
import { Texts } from './texts.tsx';
import { Notice } from './why-stopped.tsx';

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
