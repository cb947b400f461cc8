/*
 * Gathers what went wrong or takes long in the builder into one stack of notices, all derived from
 * the editor's state. Failures decides which notices apply and keeps one failure from showing up
 * twice; LeftOutFiles and StoresFailure hold the two that need more logic. Retry buttons call back
 * into the editor, and a notice goes when the state behind it changes or, where it is closable,
 * when the seller closes it.
 */
import { Alert } from 'antd';
import { useRef } from 'react';
import { flushSync } from 'react-dom';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { FailureAlert } from '../kit/failure-alert.tsx';
import type { Navigate } from '../kit/navigate.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { LongWait } from './long-wait.tsx';
import { SaveFailure } from './save-failure.tsx';
import './notices.css';

interface FailuresProps {
  state: EditorState;
  editor: DraftEditor;
  navigate: Navigate;
}

/** Failures and long waits. They stay in sight at the lower edge, so that nothing moves when one appears. */
export function Failures({ state, editor, navigate }: FailuresProps) {
  // The same text can be both error and saveFailure, and is then shown only as the save failure.
  // FailureAlert has the error as its key, so closing one doesn't hide a different one that comes
  // later.
  const { error, saveFailure, draft, opening } = state;
  return (
    <div className="builder-failures">
      <LongWait busy={state.busy} message={state.message} />
      {state.leftOut.length > 0 && <LeftOutFiles files={state.leftOut} forget={editor.forgetLeftOut} />}
      {saveFailure && <SaveFailure saveFailure={saveFailure} editor={editor} />}
      <StoresFailure state={state} editor={editor} />
      {/* Without a draft, the middle of the page says so. */}
      {draft && opening?.failure && (
        <Alert
          className="builder-notice"
          type="error"
          showIcon
          closable
          title="没能读到选择的商品"
          description={opening.failure}
          action={<ActionButton onClick={() => void editor.openDraft(opening.id)}>重新读取</ActionButton>}
        />
      )}
      {error === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
      {error && error !== SETUP_REQUIRED_PHRASE && error !== saveFailure && (
        <FailureAlert key={error} className="builder-notice" closable failure={error} />
      )}
    </div>
  );
}

function LeftOutFiles({ files, forget }: { files: string[]; forget(): void }) {
  // The element that had the focus before the button took it. It is a ref because a change to it
  // needs no new render.
  const before = useRef<Element | null>(null);
  return (
    <Alert
      className="builder-notice"
      type="warning"
      showIcon
      title="有文件没有加入"
      description={
        <ul>
          {files.map(reason => (
            <li key={reason}>{reason}</li>
          ))}
        </ul>
      }
      action={
        <ActionButton
          onFocus={({ relatedTarget }) => {
            // On a focus event, relatedTarget is the element that loses the focus, or null when
            // there was none.
            before.current = relatedTarget;
          }}
          onClick={() => {
            // flushSync makes React apply the resulting state change before the next line, so the
            // focus moves after the notice has been taken out and not before.
            flushSync(forget);
            // The button is gone. The seller goes on where they were.
            if (before.current instanceof HTMLElement) before.current.focus({ preventScroll: true });
          }}
        >
          知道了
        </ActionButton>
      }
    />
  );
}

function StoresFailure({ state, editor }: Omit<FailuresProps, 'navigate'>) {
  const { draft, records, stores, storesFailure, readingStores } = state;
  // The setup phrase has its own alert in Failures, shown when error carries it.
  if (!storesFailure || storesFailure === SETUP_REQUIRED_PHRASE) return null;
  // Otherwise the field for the stores says so, or the middle of the page that nothing could be read.
  if (!(draft ? stores : records)) return null;
  // With a list at hand, it is only out of date and gets refreshed. Without one, which gets this
  // far only when no draft is open and the records were read, the stores are read from the start.
  return (
    <Alert
      className="builder-notice"
      type="warning"
      showIcon
      closable
      title={stores ? '店铺列表没有更新' : '没能读到店铺列表'}
      description={storesFailure}
      action={
        <ActionButton
          loading={readingStores}
          onClick={() => void (stores ? editor.refreshStores() : editor.readStores())}
        >
          重新读取
        </ActionButton>
      }
    />
  );
}
