import { useEffect } from 'react';
import { useFocusInPlace } from '../../../kit/actions/index.ts';
import { Card, FailedNotice } from '../../../kit/page/index.ts';
import { usePageState } from '../../../kit/page-state.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { BarPlace } from '../suite-bar.tsx';
import { Contents } from './contents.tsx';
import { openSet, useSet } from './open-sets.ts';
import { SetLine } from './progress-line.tsx';
import { isOneclickOpen } from './set-phases.ts';
import { LineSteps } from './start-and-stop-buttons.tsx';
import './oneclick.css';

/** When a button has gone, the seller goes on in the bar below the images, or else in the line above them. */
const FOCUS_PLACE = 'oneclick';

/** Ten main images with one click: how far they are in one line, and below it what the seller decides about them. */
export function OneClickImages({ editor }: { editor: Editor }) {
  const { product, job } = editor;
  const own = openSet(product);
  const state = useSet(own);
  const [areSettingsOpen, openSettings] = usePageState(`oneclick.settings:${job.id}`, false);
  // What is missing, and whether the set still fits the product
  useEffect(() => void own.read(), [own, job.revision, job.preparation.revision]);
  const { set, readFailure } = state;
  const steps = useFocusInPlace(FOCUS_PLACE);
  const shared = set && { own, state, set, editor };
  return (
    <Card
      data-next-place={FOCUS_PLACE}
      className="oneclick"
      title="一键主图"
      note={shared && <SetLine {...shared} />}
      actions={
        <div ref={steps} className="controls-end">
          {shared && <LineSteps {...shared} areSettingsOpen={areSettingsOpen} openSettings={openSettings} />}
        </div>
      }
    >
      {!set && readFailure && (
        <FailedNotice inForm title="没能读到一键主图" reason={readFailure} retry={own.read} />
      )}
      {shared && isOneclickOpen(state) && (
        <BarPlace value={FOCUS_PLACE}>
          <Contents {...shared} areSettingsOpen={areSettingsOpen} />
        </BarPlace>
      )}
    </Card>
  );
}
