/*
 * Holds the parts that the update card and the update dialog share. They draw what they are given
 * and keep no state.
 */
import { Alert } from 'antd';
import type { ReactNode } from 'react';
import type { UpdateState } from '../../../contract/updates.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { StatusTag } from '../../kit/state-colors.tsx';

/** The phase of the update. The bar is beside the text, so that nothing moves when a download begins. */
export function UpdateProgress({ update, children }: { update: UpdateState; children: ReactNode }) {
  // The percentage matters in two phases only. At 40, the bar is filled to 40 of 100 and “40%”
  // stands beside it.
  const { phase, percent } = update;
  return (
    <div className="progress-line update-progress">
      <StatusTag status={phase}>{children}</StatusTag>
      {(phase === 'downloading' || phase === 'downloaded') && (
        <>
          <progress className="progress" aria-label="下载进度" max={100} value={percent} />
          <output>{percent}%</output>
        </>
      )}
    </div>
  );
}

export function ReleaseNotes({ notes }: Pick<UpdateState, 'notes'>) {
  // Empty notes are returned as they are, and React draws nothing for them.
  return notes && <p className="update-notes">{notes}</p>;
}

export function UpdateError({ error }: Pick<UpdateState, 'error'>) {
  return error && <Alert type="error" showIcon title={userErrorText(error)} />;
}
