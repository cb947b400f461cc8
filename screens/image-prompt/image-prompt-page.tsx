/*
 * Holds one open brief for as long as the page is mounted, and shares it through a context with
 * the parts below. As long as the brief has no mode, the content offers the kinds of images;
 * afterwards it shows the subject and the brief itself. The same object goes to the guards of the
 * window and of the navigation.
 */
import { useEffect, useState } from 'react';
import { ask, useFocusInPlace } from '../kit/actions/index.ts';
import { guardWindow } from '../kit/keep-window-open.ts';
import { type LeaveGuardSlot, useLeaveGuard } from '../kit/navigate.ts';
import { useAnswer } from '../kit/use-answer.ts';
import { readProducts } from '../plan/products.ts';
import { ImageWays } from './image-ways.tsx';
import { createOpenBrief } from './open-brief.ts';
import { OpenBriefContext, useOpenBriefPart } from './open-brief-context.ts';
import { OpenedBrief } from './opened-brief.tsx';
import { SubjectRow } from './subject-row.tsx';
import './image-prompt.css';

/** What somebody else has to draw: for a planned product, or for a few photos alone. Nothing is drawn here. */
export function ImagePromptPage({ leaveGuard }: { leaveGuard: LeaveGuardSlot }) {
  // Made in the initializer, so that rendering again doesn't begin another brief and lose what was
  // typed.
  const [brief] = useState(() => createOpenBrief(ask));
  useEffect(() => guardWindow(brief), [brief]);
  useLeaveGuard(leaveGuard, brief.leave);
  return (
    <OpenBriefContext value={brief}>
      <Content />
    </OpenBriefContext>
  );
}

function Content() {
  const mode = useOpenBriefPart(state => state.mode);
  const products = useAnswer('products', readProducts);
  const place = useFocusInPlace('image-brief');
  return (
    <div ref={place} className="page image-brief">
      {mode ? (
        <>
          <SubjectRow {...products} />
          <OpenedBrief products={products.content} />
        </>
      ) : (
        <ImageWays />
      )}
    </div>
  );
}
