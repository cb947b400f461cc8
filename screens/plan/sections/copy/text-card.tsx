import type { MenuProps } from 'antd';
import type { ReactNode } from 'react';
import type { CopySkill, CopyValues } from '../../../../contract/copy-skills.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card, RowActions, RowButton, RowMenu } from '../../../kit/page/index.ts';
import { StatusTag, type Tone } from '../../../kit/tones.tsx';
import type { OpenProduct, Outcome } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { useFocusInside } from './focus-inside.ts';
import { type ListingText, TEXT_NAMES } from './listing-text.ts';
import { wordNotes } from './marked-text.tsx';
import { type Choice, ProposalList } from './proposal-list.tsx';
import type { ShownList } from './proposal-lists.ts';
import { adoptProposal, propose, restoreProposed, saveText } from './text-actions.ts';

const TONES: Record<ListingText['state'], Tone> = {
  已就绪: 'success',
  待处理: 'warning',
  待选择: 'warning',
  待采用: 'warning',
  未开始: 'neutral',
};

interface Props {
  product: OpenProduct;
  text: ListingText;
  editable: boolean;
  outcome?: Outcome;
  list: ShownList;
  /** Which proposal is taken when several texts are adopted at once. */
  choice?: Choice;
  /** Opens the editor with a text. Without it, the text is changed where it stands. */
  edit?(value: CopyValues[CopySkill]): void;
  /** The editor is open. */
  editing?: boolean;
  /** The text or its editor. */
  children: ReactNode;
}

/** One of a listing's texts, with what has to be done about it and the proposals for it. */
export function TextCard({ product, text, editable, outcome, list, choice, edit, editing, children }: Props) {
  const { open, setOpen } = list;
  const { skill, state, proposals, value } = text;
  const name = TEXT_NAMES[skill];
  const card = useFocusInside<HTMLElement>(`${open} ${editing}`);

  return (
    <Card
      ref={card}
      title={name}
      note={
        <>
          <StatusTag status={state} kind={TONES[state]} />
          {text.origin}
        </>
      }
      actions={
        <RowActions>
          {edit && !text.reason && (
            <RunButton
              type="text"
              size="small"
              icon={null}
              aria-label={`${proposals.id ? '重新生成' : '生成候选'} ${name}`}
              disabled={!editable}
              run={() => propose(product, text)}
            >
              {proposals.id ? '重新生成' : '生成候选'}
            </RunButton>
          )}
          {/* Each button keeps its place: a second click would begin a model's work otherwise. */}
          {edit && (
            <RowButton
              aria-label={`编辑 ${name}`}
              disabled={!editable || editing}
              disabledReason={editing ? '正在编辑' : undefined}
              onClick={() => edit(value)}
            >
              编辑
            </RowButton>
          )}
          {editing ? <NoMenu /> : <More {...{ product, text, editable, list }} />}
        </RowActions>
      }
    >
      <Reason product={product} text={text} editable={editable} editing={editing} />
      {edit && open && !editing && state !== '待选择' ? (
        <div className="copy-labelled">
          <span className="copy-label">当前文案：</span>
          <div>{children}</div>
        </div>
      ) : (
        edit && children
      )}
      {open && (
        <ProposalList
          name={name}
          options={proposals.options}
          editable={editable}
          choice={choice}
          adopt={index => adoptProposal(product, skill, index)}
          edit={edit}
          close={state === '待选择' ? undefined : () => setOpen(false)}
        />
      )}
      {/* Below the buttons, so that they stay where they were. */}
      <OutcomeLine outcome={outcome} />
      {!edit && children}
    </Card>
  );
}

/** What stands in the way of the text, with the steps that settle it. */
function Reason({ product, text, editable, editing }: Omit<Props, 'list' | 'children'>) {
  const { skill, state, value, reason, hits, isIncomplete, canStay } = text;
  // The table of the SKUs says it at their rows.
  const words = skill === 'sku_copy' ? [] : wordNotes(hits);
  const isDraft = state === '待采用';
  if (!isDraft && !reason && words.length === 0) return null;
  return (
    <div className="copy-reason">
      <ul>
        {isDraft && <li>这段文字来自商品资料，还没有采用。</li>}
        {[reason, ...words].filter(Boolean).map(note => (
          <li key={note}>{note}</li>
        ))}
      </ul>
      {reason && !isIncomplete && (
        <RunButton size="small" disabled={!editable} run={() => propose(product, text)}>
          重新生成
        </RunButton>
      )}
      {(isDraft || canStay) && !editing && (
        <RunButton size="small" disabled={!editable} run={() => saveText(product, skill, value)}>
          {isDraft ? '采用' : '继续使用'}
        </RunButton>
      )}
    </div>
  );
}

type MoreProps = Pick<Props, 'product' | 'text' | 'editable' | 'list'>;

function More({ product, text: { skill, proposals, restorable }, editable, list }: MoreProps) {
  const items: MenuProps['items'] = [];
  if (proposals.options.length > 0 && !list.open)
    items.push({ key: 'proposals', label: `查看候选（${proposals.options.length} 条）` });
  if (restorable) items.push({ key: 'restore', label: '恢复推荐文案', disabled: !editable });
  if (items.length === 0) return <NoMenu />;
  return (
    <RowMenu
      name={TEXT_NAMES[skill]}
      menu={{
        items,
        onClick: ({ key }) => (key === 'restore' ? void restoreProposed(product, skill) : list.setOpen(true)),
      }}
    />
  );
}

/** Keeps the place of the menu. */
function NoMenu() {
  return <span className="copy-no-menu" />;
}
