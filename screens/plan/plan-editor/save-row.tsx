import type { ReactNode } from 'react';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { forgetTyping } from '../../kit/unsaved-texts.ts';
import type { UnsavedInput } from '../open-product/index.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import type { Editor } from './editor.ts';
import { saveRowId } from './unsaved.ts';

interface Props {
  editor: Editor;
  /** What it saves. The outcome is shown at the place with the name of the first. */
  inputs: [keyof UnsavedInput, ...(keyof UnsavedInput)[]];
  label: string;
  /** Why it can't be saved. Empty when it can. */
  problem?: string;
  isEdited: boolean;
  save(): Promise<unknown>;
  /** In place of dropping all that it saves. */
  drop?(): void;
  /** Other buttons, and what the seller should know about saving. */
  children?: ReactNode;
}

/** Ends each part of the plan that is saved as a whole. */
export function SaveRow({ editor, inputs, label, problem = '', isEdited, save, drop, children }: Props) {
  const { product, state, editable } = editor;
  const dropAll = () => product.keepInput(Object.fromEntries(inputs.map(input => [input, undefined])));
  return (
    <div id={saveRowId(inputs[0])} tabIndex={-1} className="plan-editor-save">
      <div className="controls">
        <RunButton
          uiRole="functional"
          disabled={!editable || problem !== ''}
          disabledReason={editable ? problem : undefined}
          run={save}
        >
          {label}
        </RunButton>
        {isEdited && (
          <ActionButton
            type="text"
            onClick={event => {
              forgetTyping(event.currentTarget.closest('section'));
              (drop ?? dropAll)();
            }}
          >
            放弃修改
          </ActionButton>
        )}
        {children}
      </div>
      <OutcomeLine outcome={state.outcomes[inputs[0]]} />
    </div>
  );
}
