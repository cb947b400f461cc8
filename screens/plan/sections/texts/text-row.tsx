/*
 * Shows one text of the listing as a row, either to read or in the editor, with its buttons, its
 * proposals and how the last action ended. What is typed is kept in the product's unsaved input;
 * the row itself only remembers the decision at which the editor was opened. These two together
 * decide whether the editor is open, and typing, editing a proposal and closing all work by
 * changing them.
 */
import { type ReactNode, useState } from 'react';
import type { CopySkill, CopyValues } from '../../../../contract/products/listing-texts.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/merge-changes.ts';
import { RowActions, RowButton } from '../../../kit/page/index.ts';
import type { OpenProduct, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { useFocusInside } from './focus-inside.ts';
import { type ListingText, plainText, TEXT_NAMES, type WrittenSkill } from './listing-text.ts';
import { MarkedText } from './mark-forbidden-words.tsx';
import { type Choice, ProposalList } from './proposal-list.tsx';
import type { ShownList } from './proposal-lists.ts';
import { adoptProposal, placeOf, propose, saveText } from './propose-and-save-texts.ts';
import { factsText } from './selling-points.tsx';
import { TextEditor } from './text-editor.tsx';
import { MoreSteps, Reason } from './text-faults-and-menu.tsx';
import { TitleCount } from './title-count.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  text: ListingText;
  facts: ProductFact[];
  list: ShownList;
  /** Which proposal is taken when several texts are adopted at once. */
  choice?: Choice;
}

/** A text that the seller reads, and writes when they want another one. The proposals for it stand below. */
export function WrittenText({ product, state, text, facts, list, choice }: Props) {
  const { editable, outcomes, unsaved } = state;
  /** The decision that the seller wants to change. The next one closes the editor. */
  const [editing, setEditing] = useState<string | null>(null);
  // The cast checks nothing. The caller must not pass the SKU texts, for which there is no editor
  // and no sentence in MISSING.
  const skill = text.skill as WrittenSkill;
  const name = TEXT_NAMES[skill];
  const { proposals, advice } = text;
  // Undefined means that nothing is unsaved. An emptied text is still input, which is why the
  // checks below compare with undefined.
  const typed = unsaved[skill];
  // If the editor was opened at decision "a" and the text is now at "b", only unsaved input keeps
  // it open. Input that is there when the row first appears opens it too, but editing is null then
  // and the editor doesn't take the focus.
  const isOpen = editing === text.decided || typed !== undefined;
  // The string changes when the list or the editor opens or closes, for example from "false false"
  // to "false true".
  const row = useFocusInside<HTMLLIElement>(`${list.open} ${isOpen}`);

  const type = (value: CopyValues[CopySkill] | undefined) => product.keepInput({ [skill]: value });
  // Serves typing, the 编辑 button and the proposals alike. A value that equals the listing's is
  // dropped as input: the button passes text.value, so the editor opens with nothing unsaved, and
  // leaving it just closes it.
  const edit = (value: CopyValues[CopySkill]) => {
    type(same(value, text.value) ? undefined : value);
    setEditing(text.decided);
  };
  // Resetting editing alone wouldn't do, since unsaved input keeps the editor open by itself. The
  // outcome shown at this row goes with them.
  const close = () => {
    type(undefined);
    setEditing(null);
    product.tell(placeOf(skill), null);
  };

  // The newest list is asked for whether propose succeeds or fails, because finally runs in both
  // cases. For a text of the seller's own, a new list wouldn't open without it. In the state 待选择
  // the list gets no button that closes it.
  return (
    <li ref={row} className="copy-text-row" aria-label={name}>
      <div className="copy-name">
        {name}
        <TextNote text={text} />
      </div>
      <div className="copy-content">
        {isOpen ? (
          <TextEditor
            skill={skill}
            value={typed ?? text.value}
            isTyped={typed !== undefined}
            facts={facts}
            editable={editable}
            focused={editing !== null}
            change={edit}
            save={value => saveText(product, skill, value)}
            close={close}
          />
        ) : (
          <Reading text={text} facts={facts} />
        )}
        {advice && <p className="hint">{advice}</p>}
        <Reason product={product} text={text} editable={editable} editing={isOpen} />
      </div>
      <RowActions>
        {/* At the left, it leaves the others in their places: a second click would begin a model's work otherwise. */}
        {!isOpen && <MoreSteps product={product} text={text} editable={editable} list={list} />}
        <RowButton
          aria-label={`编辑 ${name}`}
          disabled={!editable || isOpen}
          disabledReason={isOpen ? '正在编辑' : undefined}
          onClick={() => edit(text.value)}
        >
          编辑
        </RowButton>
        <RunButton
          type="text"
          size="small"
          icon={null}
          aria-label={`${proposals.id ? '重新生成' : '生成候选'} ${name}`}
          disabled={!editable}
          run={() => propose(product, text).finally(list.ask)}
        >
          {proposals.id ? '重新生成' : '生成候选'}
        </RunButton>
      </RowActions>
      {list.open && (
        <ProposalList
          name={name}
          options={proposals.options}
          editable={editable}
          choice={choice}
          adopt={index => adoptProposal(product, skill, index)}
          edit={edit}
          close={text.state === '待选择' ? undefined : () => list.setOpen(false)}
        />
      )}
      <OutcomeLine outcome={outcomes[placeOf(skill)]} />
    </li>
  );
}

/** How much there is of it, and whether the seller has written or confirmed it. */
function TextNote({ text: { skill, value, isWritten } }: { text: ListingText }) {
  return (
    <small>
      {skill === 'title' && value.length > 0 && <TitleCount title={value as string} short />}
      {skill === 'selling_points' && value.length > 0 && `${value.length} 条`}
      {isWritten && <span>你定的</span>}
    </small>
  );
}

/**
 * The type demands a sentence for each kind of written text, so a new kind doesn't compile until
 * it has one.
 */
const MISSING: Record<WrittenSkill, string> = {
  title: '还没有标题。',
  selling_points: '还没有卖点。',
  description: '还没有描述。',
  audiences: '还没有目标人群，不填也可以上架。',
};

function Reading({ text, facts }: { text: ListingText; facts: ProductFact[] }): ReactNode {
  const { skill, value, hits } = text;
  // Holds for an empty string and an empty list alike.
  if (value.length === 0) return <p className="hint">{MISSING[skill as WrittenSkill]}</p>;
  if (skill === 'selling_points') {
    // The ref of a hit is the index of its point as a string: a hit with ref "1" is marked in the
    // second point and nowhere else.
    const points = (value as CopyValues['selling_points']).map((point, index) => ({ ...point, index }));
    return (
      <ul className="copy-points">
        {points.map(({ index, text, fact_ids }) => (
          <li key={index} title={factsText(fact_ids, facts)}>
            <MarkedText text={text} hits={hits.filter(({ ref }) => ref === `${index}`)} />
          </li>
        ))}
      </ul>
    );
  }
  // These texts are shown in one piece, so all hits are looked for in the whole of it. Audiences
  // become a single string first.
  return (
    <p className={skill === 'title' ? 'copy-title' : 'copy-text'}>
      <MarkedText text={plainText(value)} hits={hits} />
    </p>
  );
}
