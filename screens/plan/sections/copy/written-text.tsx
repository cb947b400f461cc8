/*
 * Shows one of a listing's texts in a card, either to read or in an editor. What the seller types
 * goes to the product under the text's skill, while the component itself remembers only the
 * decision at which the editor was opened. A typed value therefore outlives this component, and a
 * new decision makes the remembered one stale. Reading mode marks the rule hits, point by point
 * for selling points and in one line for the rest.
 */
import { type ReactNode, useState } from 'react';
import type { CopySkill, CopyValues } from '../../../../contract/copy-skills.ts';
import type { ProductFact } from '../../../../contract/preparation.ts';
import { same } from '../../../kit/merge-changes.ts';
import type { OpenProduct, ProductState } from '../../open-product/index.ts';
import { type ListingText, plainText, type WrittenSkill } from './listing-text.ts';
import { MarkedText } from './marked-text.tsx';
import type { Choice } from './proposal-list.tsx';
import type { ShownList } from './proposal-lists.ts';
import { FactTags } from './selling-points.tsx';
import { placeOf, saveText } from './text-actions.ts';
import { TextCard } from './text-card.tsx';
import { TextEditor } from './text-editor.tsx';
import { TitleCount } from './title-count.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  text: ListingText;
  facts: ProductFact[];
  list: ShownList;
  choice?: Choice;
}

/** A text that the seller reads, and writes when they want another one. */
export function WrittenText({ product, state, text, facts, list, choice }: Props) {
  const { editable, outcomes, unsaved } = state;
  /** The decision that the seller wants to change. The next one closes the editor. */
  const [editing, setEditing] = useState<string | null>(null);
  // The text must be one of the written skills: MISSING has no entry for the SKUs' texts, and the
  // cast hides that from the compiler.
  const skill = text.skill as WrittenSkill;
  const typed = unsaved[skill];
  // Null differs from the empty `decided` of a text without a decision, so such a text starts
  // closed. Typed input opens the editor by itself, even when it is an empty string.
  const isOpen = editing === text.decided || typed !== undefined;

  const type = (value: CopyValues[CopySkill] | undefined) => product.keepInput({ [skill]: value });
  const edit = (value: CopyValues[CopySkill]) => {
    // Typing the present text again leaves nothing unsaved.
    type(same(value, text.value) ? undefined : value);
    // Without this, an editor that was open only because of typed input would close as soon as
    // that input matched the present text again.
    setEditing(text.decided);
  };
  // Both conditions of `isOpen` have to go: clearing only one of them could leave the editor open.
  const close = () => {
    type(undefined);
    setEditing(null);
    product.tell(placeOf(skill), null);
  };

  return (
    <TextCard
      product={product}
      text={text}
      editable={editable}
      outcome={outcomes[placeOf(skill)]}
      list={list}
      choice={choice}
      edit={edit}
      editing={isOpen}
    >
      {isOpen ? (
        <TextEditor
          skill={skill}
          value={typed ?? text.value}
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
      {text.advice && <p className="hint">{text.advice}</p>}
    </TextCard>
  );
}

const MISSING: Record<WrittenSkill, string> = {
  title: '还没有标题。',
  selling_points: '还没有卖点。',
  description: '还没有描述。',
  audiences: '还没有目标人群，不填也可以上架。',
};

function Reading({ text, facts }: { text: ListingText; facts: ProductFact[] }): ReactNode {
  const { skill, value, hits } = text;
  // Works for strings and lists alike, as both have a length.
  if (value.length === 0) return <p className="hint">{MISSING[skill as WrittenSkill]}</p>;
  if (skill === 'selling_points') {
    // Hits name a point by its position, written as a string: a hit with ref "1" belongs to the
    // second point.
    const points = (value as CopyValues['selling_points']).map((point, index) => ({ ...point, index }));
    return (
      <ol className="copy-points">
        {points.map(({ index, text, fact_ids }) => (
          <li key={index}>
            <MarkedText text={text} hits={hits.filter(({ ref }) => ref === `${index}`)} />
            <FactTags ids={fact_ids} facts={facts} />
          </li>
        ))}
      </ol>
    );
  }
  const line = <MarkedText text={plainText(value)} hits={hits} />;
  if (skill === 'title')
    return (
      <p className="copy-title">
        {line} <TitleCount title={value as string} />
      </p>
    );
  return (
    <>
      {skill === 'audiences' && <p className="hint">规划假设（可编辑，不作为已确认商品事实）：</p>}
      <p className="copy-text">{line}</p>
    </>
  );
}
