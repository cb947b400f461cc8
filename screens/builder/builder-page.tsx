/*
 * Builds the page from the draft editor: its state decides what is shown, and the editor itself
 * goes down to the cards, which change the draft through it. With a draft, the page shows the
 * cards and, at the foot, the bar that creates the listing; a published draft loses the readiness
 * panel, the link card and that bar. Without one, NoDraft chooses between the start card, a
 * failure with a retry, and a loading text. The reason why controls are closed is worked out once
 * and reaches the children through a context.
 */
import { useCallback, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { ask, ClosedReasonContext } from '../kit/actions/index.ts';
import { type LeaveGuardSlot, type Navigate, useLeaveGuard } from '../kit/navigate.ts';
import { FailedState, LoadingState } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { readStored, writeStored } from '../kit/storage.ts';
import { createListing } from './create-and-start.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { isPublished } from './draft-standing.ts';
import { Failures } from './failures.tsx';
import { useDefaults, withDefaults } from './filled-in-by-itself.ts';
import { focusBuilderField, focusHints } from './focus-field.ts';
import { ImageMaterialsCard } from './image-materials/index.ts';
import { Introduction } from './introduction.tsx';
import { ListingBar } from './listing-bar.tsx';
import { StandingNotice } from './locked-listing-notice.tsx';
import { LostEditsNotice } from './lost-edits-notice.tsx';
import { PageFoot } from './page-foot.tsx';
import { useIsPlanned } from './planned-listing.ts';
import { ProductCard } from './product-card.tsx';
import { LinkCard } from './product-link/index.ts';
import { ListingReadinessPanel } from './readiness-panel.tsx';
import { StartCard } from './start-card.tsx';
import { TargetBar } from './target-bar.tsx';
import { useDraftEditor } from './use-draft-editor.ts';
import { withPublishDay } from './usual-stores-and-day.ts';
import './builder.css';

/** Whether the seller has unfolded the summary, in a window that has no place for it beside the cards. */
const SUMMARY_UNFOLDED = 'builder.summary.unfolded';

interface Props {
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** The page on which a seller fills in a listing draft, from its first image to its publish tasks. */
export function BuilderPage({ navigate, leaveGuard }: Props) {
  const [editor, state] = useDraftEditor(ask);
  // Made once, in the initializer of the state, so the children get the same listing on every
  // render. It keeps the navigate function of the first render; a later one would not reach it.
  const [listing] = useState(() => withDefaults(createListing({ editor, ask, navigate }), editor));
  const [unfolded, unfold] = useUnfolded();
  const { stores, editable, busy, check, checkCurrent } = state;
  // The cards below get this draft and not state.draft. The memo keeps it the same object until
  // the draft in the state changes, so renders for other reasons don't look like a new draft to
  // the children.
  const draft = useMemo(() => state.draft && withPublishDay(state.draft), [state.draft]);
  useDefaults(editor, state);
  const isPlanned = useIsPlanned(draft);
  const published = draft !== null && isPublished(draft);

  useLeaveGuard(leaveGuard, editor.mayLeave);

  const showHints = useCallback(() => {
    // An ordinary state update could still be waiting when focusHints runs. flushSync renders the
    // unfolded summary first, so that the hints are in the document when the focus is to move
    // there.
    flushSync(() => unfold(true));
    focusHints();
  }, [unfold]);

  return (
    <ClosedReasonContext value={closedReason(state)}>
      <div className="page builder" inert={state.leaving}>
        <Introduction draft={draft} opening={state.opening} busy={busy} editor={editor} navigate={navigate} />
        <RegionErrorBoundary region="TaskBuilder.Target" resetKey={draft?.id}>
          <TargetBar
            records={state.records}
            recordsFailure={state.recordsFailure}
            stores={stores}
            storesFailure={state.storesFailure}
            readingStores={state.readingStores}
            draft={draft}
            opening={state.opening}
            editable={editable}
            busy={busy}
            saveStatus={state.saveStatus}
            editor={editor}
            navigate={navigate}
          />
        </RegionErrorBoundary>
        <LostEditsNotice lostEdits={state.lostEdits} editable={editable} editor={editor} />
        {draft && (
          <>
            <StandingNotice draft={draft} busy={busy} listing={listing} editor={editor} />
            {!published && (
              <div className="builder-readiness">
                <RegionErrorBoundary region="TaskBuilder.Readiness" resetKey={draft.id}>
                  <ListingReadinessPanel
                    item={draft}
                    stores={stores}
                    check={check}
                    checkCurrent={checkCurrent}
                    attributeState={state.attributeState}
                    onNavigate={focusBuilderField}
                    unfolded={unfolded}
                    onUnfold={unfold}
                  />
                </RegionErrorBoundary>
              </div>
            )}
            {!published && (
              <RegionErrorBoundary region="TaskBuilder.Link" resetKey={draft.id}>
                <LinkCard item={draft} editable={editable} editor={editor} />
              </RegionErrorBoundary>
            )}
            <RegionErrorBoundary region="TaskBuilder.Materials" resetKey={draft.id}>
              <ImageMaterialsCard item={draft} editable={editable} editor={editor} giveTitle={focusTitle} />
            </RegionErrorBoundary>
            <RegionErrorBoundary region="TaskBuilder.Product" resetKey={draft.id}>
              <ProductCard draft={draft} editable={editable} editor={editor} stores={stores} />
            </RegionErrorBoundary>
          </>
        )}
        {!draft && <NoDraft {...state} editor={editor} />}
        <PageFoot>
          <Failures state={state} editor={editor} navigate={navigate} />
          {draft && !published && (
            <RegionErrorBoundary region="TaskBuilder.Check" resetKey={draft.id}>
              <ListingBar
                key={draft.id}
                draft={draft}
                stores={stores}
                editable={editable}
                busy={busy}
                message={state.message}
                check={check}
                checkCurrent={checkCurrent}
                attributeState={state.attributeState}
                canUndo={state.canUndo}
                editor={editor}
                listing={listing}
                isPlanned={isPlanned}
                showHints={showHints}
              />
            </RegionErrorBoundary>
          )}
        </PageFoot>
      </div>
    </ClosedReasonContext>
  );
}

/**
 * Stands outside the component, so the images card gets the same function on every render.
 */
function focusTitle(): void {
  focusBuilderField('basic');
}

/**
 * The summary starts folded unless the stored text is exactly "true", so a missing entry means
 * folded. Each change goes to the state and to the storage, and the next visit starts as this one
 * ended.
 */
function useUnfolded(): [boolean, (unfolded: boolean) => void] {
  const [unfolded, setUnfolded] = useState(() => readStored(SUMMARY_UNFOLDED) === 'true');
  const unfold = useCallback((next: boolean) => {
    setUnfolded(next);
    // Without dependencies, unfold stays the same function, and so does showHints, which is built
    // on it.
    writeStored(SUMMARY_UNFOLDED, String(next));
  }, []);
  return [unfolded, unfold];
}

type NoDraftProps = Pick<EditorState, 'records' | 'recordsFailure' | 'opening' | 'busy'> & {
  editor: DraftEditor;
};

function NoDraft({ records, recordsFailure, opening, busy, editor }: NoDraftProps) {
  // A draft that failed to open still has its opening set. It therefore doesn't lead to the start
  // card but on to whyNoDraft, where the seller can try the same draft again.
  if (records && !opening) return <StartCard editor={editor} busy={busy} />;
  return (
    <section className="panel appears-late">
      {whyNoDraft({ records, recordsFailure, opening, editor })}
    </section>
  );
}

/**
 * The order of the tests decides which failure is told. As long as there are no records, their
 * failure comes before that of a single draft. Once records are there, recordsFailure is not shown
 * here. If neither failure applies, something is still being read.
 */
function whyNoDraft({ records, recordsFailure, opening, editor }: Omit<NoDraftProps, 'busy'>) {
  if (!records && recordsFailure)
    return <FailedState title="没能读到填写记录" reason={recordsFailure} retry={editor.start} />;
  // The retry opens the same draft by its id, while the one above starts the whole editor again.
  if (opening?.failure)
    return (
      <FailedState
        title="没能读到商品资料"
        reason={opening.failure}
        retry={() => editor.openDraft(opening.id)}
      />
    );
  return <LoadingState text="正在读取填写记录…" />;
}

function closedReason({ draft, editable, busy }: EditorState): string {
  // Busy comes first: for a locked draft that is being worked on, the seller reads that it takes a
  // moment, and the lasting reason appears afterwards. The text is empty when there is no draft or
  // when it can be edited.
  if (busy) return '正在处理，请稍候';
  return draft && !editable ? '已开始创建商品记录，资料不能再改' : '';
}
