import { useEffect, useState } from 'react';
import { useFocusInPlace } from '../../../kit/actions/index.ts';
import { Card, FailedNotice } from '../../../kit/page/index.ts';
import { usePageState } from '../../../kit/page-state.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { closedReason } from '../../sections/closed-reason.ts';
import { BarPlace } from '../suite-bar.tsx';
import { ChangedImage } from './changed-image.tsx';
import { OneClickIntakePanel } from './facts/index.tsx';
import { Foot } from './foot.tsx';
import { SetLine } from './line.tsx';
import { Notice } from './notice.tsx';
import { openSet, useSet } from './open-sets.ts';
import { Places } from './places.tsx';
import { Settings } from './settings.tsx';
import { isAtWork, isEditing, isFinished, isOneclickOpen, standingOf } from './standing.ts';
import { LineSteps } from './steps.tsx';
import { Texts } from './texts.tsx';
import './oneclick.css';

/** When a button has gone, the seller goes on in the bar below the images, or else in the line above them. */
const FOCUS_PLACE = 'oneclick';

/** Ten main images with one click: how far they are in one line, and below it what the seller decides about them. */
export function OneClickImages({ editor }: { editor: Editor }) {
  const { product, job, navigate } = editor;
  const own = openSet(product);
  const state = useSet(own);
  const [areSettingsOpen, openSettings] = usePageState(`oneclick.settings:${job.id}`, false);
  /** The id of the image that is open in the drawer. */
  const [changed, change] = useState<string>();
  // What is missing, and whether the set still fits the product
  useEffect(() => void own.read(), [own, job.revision, job.preparation.revision]);
  const { set, readFailure, receipt, doing, wishes } = state;
  // Once the product is being published, its images can only be looked at.
  const isClosed = closedReason(editor.state) !== '';
  const standing = standingOf(state);
  const isOpen = isOneclickOpen(state);
  const shared = { own, state };
  const steps = useFocusInPlace(FOCUS_PLACE);
  const hasSettings = !isClosed && !['confirming', 'accepted'].includes(standing) && !isAtWork(state);
  return (
    <Card
      data-next-place={FOCUS_PLACE}
      className="oneclick"
      title="一键主图"
      note={<SetLine {...shared} editor={editor} />}
      actions={
        <div ref={steps} className="controls-end">
          <LineSteps {...shared} {...{ editor, isOpen, areSettingsOpen, openSettings }} />
        </div>
      }
    >
      {!set && readFailure && (
        <FailedNotice inForm title="一键主图没有读取成功" reason={readFailure} retry={own.read} />
      )}
      {isOpen && set && (
        <BarPlace value={FOCUS_PLACE}>
          {set.working && !isEditing(set) && set.slots.length > 0 && (
            <progress
              className="progress"
              value={set.slots.filter(isFinished).length / set.slots.length}
              aria-label="已完成的图片"
            />
          )}
          {hasSettings && areSettingsOpen && <Settings {...shared} />}
          {!isClosed && <Notice {...shared} {...{ set, product, job, navigate }} />}
          {standing === 'confirming' && receipt && (
            <OneClickIntakePanel
              job={job}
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
            <Places {...shared} {...{ set, isClosed, change }} />
          )}
          {!isClosed && <Foot {...shared} set={set} />}
          <ChangedImage
            {...shared}
            product={product}
            set={set}
            chosen={changed}
            close={() => change(undefined)}
          />
        </BarPlace>
      )}
    </Card>
  );
}
