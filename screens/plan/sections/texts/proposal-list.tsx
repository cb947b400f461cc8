/*
 * Renders the proposals for one text as a list, with a button on each that adopts it and, where
 * the caller passes edit, one that opens it in the editor. If there is a choice, a radio button
 * stands before each proposal; it only marks the one to take later and adopts nothing itself. The
 * component keeps no state: the chosen index and whether the list is open belong to the caller.
 */
import { useId } from 'react';
import { RunButton } from '../../../kit/actions/index.ts';
import { RowActions, RowButton } from '../../../kit/page/index.ts';
import type { Proposal } from './listing-text.ts';

/** Which proposal is taken when several texts are adopted at once. */
export interface Choice {
  /**
   * Compared with a proposal's own index, not with its place in the list.
   */
  index: number;
  choose(index: number): void;
}

interface Props {
  /** Of the text. */
  name: string;
  options: Proposal[];
  editable: boolean;
  choice?: Choice;
  adopt(index: number): Promise<unknown>;
  /** Opens the editor with a proposal. */
  edit?(value: Proposal['value']): void;
  /** Keeps the present text. */
  close?(): void;
}

/** The texts that the seller can choose from. */
export function ProposalList({ name, options, editable, choice, adopt, edit, close }: Props) {
  // Radios with the same name exclude each other, so each list needs a name of its own.
  const group = useId();
  // Inside a label, a click on the proposal's text also chooses its radio.
  const Option = choice ? 'label' : 'div';
  return (
    <div className="copy-proposals">
      <ul aria-label={`${name}候选`}>
        {options.map(({ index, value, text }) => {
          // Counted from 0 inside and from 1 for the seller: index 0 is shown as 候选 1.
          const label = `候选 ${index + 1}`;
          return (
            <li key={index}>
              <Option className="copy-labelled">
                {choice && (
                  <input
                    type="radio"
                    name={group}
                    checked={choice.index === index}
                    disabled={!editable}
                    onChange={() => choice.choose(index)}
                  />
                )}
                <span className="copy-label">{label}：</span>
                <span className="copy-long">{text}</span>
              </Option>
              <RowActions>
                <RunButton
                  type="text"
                  size="small"
                  icon={null}
                  aria-label={`采用 ${name} ${label}`}
                  disabled={!editable}
                  run={() => adopt(index)}
                >
                  采用
                </RunButton>
                {edit && (
                  <RowButton
                    aria-label={`修改 ${name} ${label}`}
                    disabled={!editable}
                    onClick={() => edit(value)}
                  >
                    修改
                  </RowButton>
                )}
              </RowActions>
            </li>
          );
        })}
      </ul>
      {close && (
        <RowActions>
          <RowButton onClick={close}>保留当前文案</RowButton>
        </RowActions>
      )}
    </div>
  );
}
