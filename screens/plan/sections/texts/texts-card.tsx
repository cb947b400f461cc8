/*
 * Draws the card with a product's texts and the buttons that settle several of them at once. Each
 * render derives the texts anew from the job and splits them by `state.unsaved`: a text that is
 * being typed goes to the save button, the others may count as open proposals or as old texts that
 * can stay. The option picked in each list is kept here, because both the rows and the adopt
 * button need it. The buttons hand their values to `settleTexts`, and the outcome kept under
 * `COPY_PLACE` is drawn below them.
 */
import { useState } from 'react';
import type { CopyValues } from '../../../../contract/products/listing-texts.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import type { OpenProduct, PlannedJob, ProductState, UnsavedInput } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { useFocusInside } from './focus-inside.ts';
import { type ListingText, listingText, WRITTEN, type WrittenSkill } from './listing-text.ts';
import { useProposalLists } from './proposal-lists.ts';
import { COPY_PLACE, settleTexts } from './propose-and-save-texts.ts';
import { keptPoints } from './selling-points.tsx';
import { WrittenText } from './text-row.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** All that a buyer reads about the product, one text below the other. */
export function WrittenTexts({ product, state, job }: Props) {
  /** By the list of proposals. */
  const [chosen, choose] = useState<Record<string, number>>({});
  const listOf = useProposalLists();
  const texts = WRITTEN.map(skill => listingText(skill, job));
  // A text that is being typed is settled by its own button.
  const untouched = texts.filter(({ skill }) => state.unsaved[skill] === undefined);
  // The seller has seen the proposals, and has neither chosen one nor kept the present text.
  const open = untouched.filter(text => text.proposals.isNew && !text.isOwn && listOf(text).open);
  // Without a click, the first option counts as chosen. Choices are kept by the id of the
  // proposals, so one made for an earlier list doesn't carry over to a list with another id.
  const choiceFor = ({ proposals: { id, options } }: ListingText<WrittenSkill>) => ({
    index: chosen[id] ?? options[0]?.index ?? 0,
    choose: (index: number) => choose({ ...chosen, [id]: index }),
  });
  // A listing needs no audience.
  const isReady = texts.every(({ skill, state }) => state === '已就绪' || skill === 'audiences');

  // Joined into one string so that it compares by value: an array built here would be a new one on
  // each render.
  const card = useFocusInside<HTMLElement>(
    texts.map(({ state, proposals }) => `${state} ${proposals.isNew}`).join(),
  );

  return (
    <Card ref={card} title="商品文案" note={`${isReady ? '都写好了，只改想改的。' : ''}编辑后自动保存`}>
      <ul className="copy-texts">
        {texts.map(text => (
          <WrittenText
            key={text.skill}
            product={product}
            state={state}
            text={text}
            facts={job.preparation.facts ?? []}
            list={listOf(text)}
            choice={open.length > 1 && open.includes(text) ? choiceFor(text) : undefined}
          />
        ))}
      </ul>
      <SettleAll
        product={product}
        state={state}
        old={Object.fromEntries(
          untouched.filter(({ canStay }) => canStay).map(({ skill, value }) => [skill, value]),
        )}
        proposed={Object.fromEntries(
          open.map(text => {
            // Asks `choiceFor` as the rows do, so what is adopted is what the row shows as picked.
            // An option is found by its own `index`, not by its place in the list.
            const { index } = choiceFor(text);
            return [text.skill, text.proposals.options.find(option => option.index === index)?.value];
          }),
        )}
      />
    </Card>
  );
}

interface SettleProps extends Pick<Props, 'product' | 'state'> {
  /** The chosen proposals. */
  proposed: Partial<CopyValues>;
  /** Texts from before a change of the product. */
  old: Partial<CopyValues>;
}

/** Settles several texts with one click. */
function SettleAll({ product, state, proposed, old }: SettleProps) {
  const typed = typedTexts(state.unsaved);
  const steps = [
    { values: proposed, operation: 'adopt', label: `采用所选的 ${count(proposed)} 项候选` },
    { values: typed, operation: 'save', label: `保存 ${count(typed)} 项修改` },
    { values: old, operation: 'save', label: `继续使用 ${count(old)} 项旧文案` },
  ] as const;
  // A button appears from two texts on. With two proposals chosen and one text typed, only the one
  // for adopting is drawn.
  const useful = steps.filter(({ values }) => count(values) > 1);
  // The outcome stands outside the condition, since the buttons can vanish once the texts are
  // settled.
  return (
    <>
      {useful.length > 0 && (
        <div className="controls copy-all">
          {useful.map(({ values, operation, label }) => (
            <RunButton
              key={label}
              disabled={!state.editable}
              run={() => settleTexts(product, operation, values)}
            >
              {label}
            </RunButton>
          ))}
        </div>
      )}
      <OutcomeLine outcome={state.outcomes[COPY_PLACE]} />
    </>
  );
}

/**
 * Counts keys, even those with an undefined value, so a text that takes no part must be left out
 * of the record.
 */
function count(values: Partial<CopyValues>): number {
  return Object.keys(values).length;
}

/** What the seller has typed and not saved yet. */
function typedTexts(unsaved: UnsavedInput): Partial<CopyValues> {
  // Compared with undefined, so a text that the seller has emptied still counts as typed.
  const typed = WRITTEN.filter(skill => unsaved[skill] !== undefined).map(skill => {
    return [skill, skill === 'selling_points' ? keptPoints(unsaved[skill] ?? []) : unsaved[skill]];
  });
  return Object.fromEntries(typed);
}
