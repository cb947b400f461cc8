import { SaveOutlined, SendOutlined, UpOutlined } from '@ant-design/icons';
import {
  type KeyboardEvent,
  memo,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from 'react';
import { type Draft, targetStores } from '../../contract/listings/drafts.ts';
import { builderCheckHints, isFault, ListingCheckSections } from '../../contract/readiness/index.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import { SampleTag } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { isTypingTaken, useRefusedText } from '../kit/unsaved-texts.ts';
import { CREATION_UNFINISHED, type Listing, MAIN_ACTIONS, SEE_TASKS } from './create-and-start.ts';
import {
  type BuilderStatusMessage,
  checkOutcome,
  type DraftEditor,
  type EditorState,
  SAVE_FORM,
} from './draft-editor/index.ts';
import { isUnderWay } from './draft-standing.ts';
import { fillInDefaults } from './filled-in-by-itself.ts';
import { focusBuilderField } from './focus-field.ts';
import { Freight } from './freight.tsx';
import { HOW_IT_WORKS } from './introduction.tsx';
import { imagesLine, missingLine, salesLine } from './listing-bar-texts.ts';
import { ListingPlanOverview } from './listing-overview.tsx';
import { TO_PLANNED_LISTING } from './planned-listing.ts';
import { useLinkReads } from './product-link/use-product-link.ts';
import { RecoverySteps } from './recovery-steps.tsx';
import { UndoButton } from './undo-button.tsx';
import './listing-bar.css';

interface Props
  extends Pick<
    EditorState,
    'editable' | 'busy' | 'message' | 'check' | 'checkCurrent' | 'attributeState' | 'canUndo'
  > {
  draft: Draft;
  stores: StoreRecord[] | null;
  editor: DraftEditor;
  listing: Listing;
  /** The draft follows an adopted plan, and is published from the plan's page. */
  isPlanned: boolean;
  /** Leads to the list of all that is still open. */
  showHints(): void;
}

/**
 * The last step, always in sight: where the product will be sold, what it still lacks, and the buttons that check it and
 * create its publish tasks. A click on the text opens the whole summary.
 */
export const ListingBar = memo((props: Props) => {
  const { draft, stores, editable, busy, canUndo, editor, listing, isPlanned } = props;
  const [isOpen, open] = useState(false);
  const [, { preview }] = useLinkReads(draft.id);
  // Until then, the next step is to take over what was read.
  const isSecond = preview !== undefined && draft.state === 'editing';
  const next = isPlanned ? TO_PLANNED_LISTING : MAIN_ACTIONS[draft.state];
  const label = isUnderWay(draft) ? SEE_TASKS : next;
  // One click takes several steps. The button keeps its name meanwhile.
  const [taken, keep] = useState<string>();
  const summary = useId();
  const bar = useRef<HTMLElement>(null);
  const toggle = useRef<HTMLButtonElement>(null);
  useLeaving(bar, isOpen, () => open(false));

  const close = ({ key }: KeyboardEvent) => {
    if (key !== 'Escape' || !isOpen) return;
    toggle.current?.focus();
    open(false);
  };
  return (
    <section
      ref={bar}
      id="builder-edit-formal"
      className="panel lower-bar listing-bar"
      aria-label="检查并创建任务"
      onKeyDown={close}
    >
      {isOpen && <Summary {...props} id={summary} />}
      <div className="listing-bar-line">
        <div className="listing-bar-text">
          <button
            ref={toggle}
            type="button"
            title={isOpen ? '收起商品方案总览' : '查看商品方案总览'}
            aria-expanded={isOpen}
            aria-controls={isOpen ? summary : undefined}
            onClick={() => open(!isOpen)}
          >
            <strong>{salesLine(draft.form, stores)}</strong>
            <SampleTag />
            <UpOutlined aria-hidden rotate={isOpen ? 180 : 0} />
          </button>
          <Standing {...props} />
        </div>
        <div className="controls">
          {canUndo && <UndoButton canUndo editor={editor} />}
          <RunButton
            disabled={!editable}
            run={() => {
              fillInDefaults(editor);
              return editor.runBuilderAction(() => editor.checkWithApproval(), '检查填写');
            }}
          >
            检查填写
          </RunButton>
          <RunButton
            {...(!isSecond && { type: 'primary', uiRole: 'primary' })}
            icon={<SendOutlined />}
            disabled={busy}
            run={async () => {
              keep(label);
              await (isUnderWay(draft) ? listing.openTasks() : listing.createAndStart());
              keep(undefined);
            }}
          >
            {taken ?? label}
          </RunButton>
        </div>
      </div>
    </section>
  );
});

/** Calls this when the seller goes on with something else on the page, which the open summary would cover. */
function useLeaving(bar: RefObject<HTMLElement | null>, isOpen: boolean, leave: () => void): void {
  const look = useEffectEvent(({ target }: Event) => {
    const isOutside = target instanceof Element && !bar.current?.contains(target);
    // A question stands above the page, and belongs to what was pressed in the summary.
    if (isOutside && target.closest('main')) leave();
  });
  useEffect(() => {
    if (!isOpen) return;
    const kinds = ['focusin', 'pointerdown'];
    const listen = (event: Event) => look(event);
    for (const kind of kinds) document.addEventListener(kind, listen);
    return () => {
      for (const kind of kinds) document.removeEventListener(kind, listen);
    };
  }, [isOpen]);
}

function Summary({
  id,
  draft,
  stores,
  editable,
  busy,
  check,
  checkCurrent,
  editor,
  listing,
  isPlanned,
}: Props & { id: string }) {
  return (
    <div id={id} className="listing-bar-summary">
      <header className="card-head">
        <h2>3. 检查并创建任务</h2>
        <div className="controls-end">
          <ActionButton size="small" disabled={!editable} onClick={() => focusBuilderField('basic')}>
            返回修改
          </ActionButton>
          <ActionButton
            size="small"
            icon={<SaveOutlined />}
            disabled={!editable}
            onClick={() => void editor.runBuilderAction(() => {}, SAVE_FORM)}
          >
            保存方案
          </ActionButton>
        </div>
      </header>
      {draft.state === 'editing' && !isPlanned && <p className="hint">{HOW_IT_WORKS}</p>}
      <RegionErrorBoundary region="TaskBuilder.Overview" resetKey={draft}>
        <ListingPlanOverview item={draft} stores={stores} check={check} checkCurrent={checkCurrent} />
      </RegionErrorBoundary>
      <Freight id={targetStores(draft.form)[0]} stores={stores} />
      <RecoverySteps state={draft.state} busy={busy} listing={listing} />
    </div>
  );
}

/** How the last action has ended, or else what is still missing. */
function Standing({ showHints, ...shown }: Props) {
  const { draft, stores, check, checkCurrent, attributeState } = shown;
  const readiness = ListingCheckSections(draft, stores ?? [], { check, checkCurrent, attributeState });
  const hints = draft.state === 'editing' ? builderCheckHints(draft, readiness, check, { checkCurrent }) : [];
  // The stores also take a product without detail images. The check decides.
  const missing = checkCurrent && check?.ok ? [] : hints.filter(isFault);
  const [first] = missing;
  const refused = useRefusedText();
  const status: Status | null = refused
    ? { kind: 'error', text: `没有保存：${refused.refusal}` }
    : statusOf(shown);
  const hasRoom = !status || status.kind === 'success';
  /** What the check has found for no field can only be read. */
  const settle = () => {
    if (!isTypingTaken()) return;
    if (first && first.target !== 'formal') focusBuilderField(first.target, first);
    else showHints();
  };
  return (
    <div className="listing-bar-standing">
      <p data-kind={status?.kind} role="status" title={status?.text}>
        {status?.brief ? (
          <>
            <span aria-hidden="true">{status.brief}</span>
            <span className="visually-hidden">{status.text}</span>
          </>
        ) : (
          status?.text
        )}
      </p>
      {(refused || status?.brief) && (
        <ActionButton size="small" onClick={settle}>
          去处理
        </ActionButton>
      )}
      {hasRoom && first && (
        <button
          type="button"
          className="listing-bar-missing"
          title={missing.map(({ message }) => message).join('\n')}
          aria-label={`定位：${first.message}`}
          // Without this, the field loses the focus first, and something else may be missing before the click.
          onMouseDown={event => event.preventDefault()}
          onClick={() => focusBuilderField(first.target, first)}
        >
          {missingLine(missing)}
        </button>
      )}
      {hasRoom && <span>{imagesLine(readiness)}</span>}
    </div>
  );
}

type Status = Omit<BuilderStatusMessage, 'id' | 'label'>;

function statusOf({ draft, message, check, checkCurrent }: Omit<Props, 'showHints'>): Status | null {
  // The notice above says how far the stores are. "Not started yet" may have been said before.
  const isStarted = draft.publication && draft.publication.phase !== 'waiting';
  if (message?.id === draft.id && !(isStarted && message.kind === 'success')) return message;
  if (isStarted) return null;
  if (draft.state === 'syncing') return { kind: 'warning', text: CREATION_UNFINISHED };
  if (draft.state === 'ready') return { kind: 'success', text: '已加入上架列表，尚未执行发布' };
  if (draft.state === 'created') return { kind: 'success', text: '商品记录已创建，尚未加入上架列表' };
  return check && checkCurrent ? checkOutcome(check) : null;
}
