import { UndoOutlined } from '@ant-design/icons';
import { useEffect, useState } from 'react';
import type { Draft } from '../../contract/drafts.ts';
import { ActionButton, ask, ClosedReasonContext } from '../kit/actions/index.ts';
import type { LeaveGuardSlot, Navigate } from '../kit/navigate.ts';
import { FailedState, LoadingState } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { CheckCard } from './check-card.tsx';
import { createListing } from './create-and-start.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { focusBuilderField } from './focus-field.ts';
import { ImageMaterialsCard } from './image-materials/index.ts';
import { AutoTidyTool } from './item-tools/index.ts';
import { ContinueNotice, Failures, Introduction, LostEdits } from './notices.tsx';
import { ProductCard } from './product-card.tsx';
import { ListingReadinessPanel } from './readiness-panel.tsx';
import { StartCard } from './start-card.tsx';
import { TargetBar } from './target-bar.tsx';
import { useDraftEditor } from './use-draft-editor.ts';
import './builder.css';

type NoDraftProps = Pick<EditorState, 'records' | 'recordsFailure' | 'busy'> & { editor: DraftEditor };

interface Props {
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** The page on which a seller fills in a listing draft, from its first image to its publish tasks. */
export function BuilderPage({ navigate, leaveGuard }: Props) {
  const [editor, state] = useDraftEditor(ask);
  const [listing] = useState(() => createListing({ editor, ask, navigate }));
  const { draft, records, stores, editable, busy, check, checkCurrent } = state;

  useEffect(() => {
    leaveGuard.current = editor.mayLeave;
    return () => {
      leaveGuard.current = null;
    };
  }, [leaveGuard, editor]);

  return (
    <ClosedReasonContext value={closedReason(state)}>
      <div className="page builder" inert={state.leaving}>
        <Introduction draft={draft} busy={busy} editor={editor} navigate={navigate} />
        <RegionErrorBoundary region="TaskBuilder.Target" resetKey={draft?.id}>
          <TargetBar
            records={records}
            recordsFailure={state.recordsFailure}
            stores={stores}
            draft={draft}
            editable={editable}
            busy={busy}
            saveStatus={state.saveStatus}
            editor={editor}
          />
        </RegionErrorBoundary>
        <Failures
          error={state.error}
          saveFailure={state.saveFailure}
          busy={busy}
          editor={editor}
          navigate={navigate}
        />
        <LostEdits lostEdits={state.lostEdits} editable={editable} editor={editor} />
        {draft && (
          <>
            <ContinueNotice state={draft.state} busy={busy} listing={listing} />
            <div className="builder-readiness">
              <RegionErrorBoundary region="TaskBuilder.Readiness" resetKey={draft.id}>
                <ListingReadinessPanel
                  item={draft}
                  stores={stores}
                  check={check}
                  checkCurrent={checkCurrent}
                  attributeState={state.attributeState}
                  onNavigate={focusBuilderField}
                />
              </RegionErrorBoundary>
            </div>
            <DraftTools draft={draft} editable={editable} canUndo={state.canUndo} editor={editor} />
            <RegionErrorBoundary region="TaskBuilder.Materials" resetKey={draft.id}>
              <ImageMaterialsCard
                item={draft}
                editable={editable}
                act={editor.runBuilderAction}
                accept={editor.acceptBuilderItem}
              />
            </RegionErrorBoundary>
            <RegionErrorBoundary region="TaskBuilder.Product" resetKey={draft.id}>
              <ProductCard draft={draft} stores={stores} editable={editable} editor={editor} />
            </RegionErrorBoundary>
            <RegionErrorBoundary region="TaskBuilder.Check" resetKey={draft.id}>
              <CheckCard
                draft={draft}
                stores={stores}
                editable={editable}
                busy={busy}
                message={state.message}
                check={check}
                checkCurrent={checkCurrent}
                editor={editor}
                listing={listing}
              />
            </RegionErrorBoundary>
          </>
        )}
        {!draft && (
          <NoDraft records={records} recordsFailure={state.recordsFailure} busy={busy} editor={editor} />
        )}
      </div>
    </ClosedReasonContext>
  );
}

function NoDraft({ records, recordsFailure, busy, editor }: NoDraftProps) {
  if (records) return <StartCard editor={editor} busy={busy} />;
  return (
    <section className="panel appears-late">
      {recordsFailure ? (
        <FailedState title="填写记录没有读取成功" reason={recordsFailure} retry={editor.refreshRecords} />
      ) : (
        <LoadingState text="正在读取填写记录…" />
      )}
    </section>
  );
}

function closedReason({ draft, editable, busy }: EditorState): string {
  if (busy) return '正在处理，请稍候';
  return draft && !editable ? '商品已提交创建，不能再修改' : '';
}

/** Changes many fields at once, and undoes that. */
function DraftTools({
  draft,
  editable,
  canUndo,
  editor,
}: Pick<EditorState, 'editable' | 'canUndo'> & { draft: Draft; editor: DraftEditor }) {
  return (
    <div className="controls builder-tools" data-undo={canUndo || undefined}>
      <RegionErrorBoundary region="TaskBuilder.Tidy" resetKey={draft.id}>
        <AutoTidyTool
          item={draft}
          editable={editable}
          signature={editor.signature}
          act={editor.runBuilderAction}
          apply={editor.applyWithUndo}
        />
      </RegionErrorBoundary>
      <ActionButton
        icon={<UndoOutlined />}
        disabled={!canUndo}
        disabledReason="没有可以撤销的整理或批量修改"
        // When a field loses the focus, it sends its text. That edit would make the undo impossible.
        onMouseDown={event => event.preventDefault()}
        onClick={() => editor.undo()}
      >
        撤销上次整理或批量修改
      </ActionButton>
    </div>
  );
}
