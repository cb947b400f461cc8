/*
 * Fetches title suggestions for the draft and lets the seller put one into the form with a click.
 * The reply is kept in state and shown while its id matches the open draft. Applying sends a patch
 * with just the title and leaves the list open, so another suggestion can be tried at once. Asking
 * again replaces the list, and collapsing it discards the reply.
 */
import { useState } from 'react';
import type { Draft, TitleSuggestions } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import type { ChangeForm, RunAction } from '../draft-editor/index.ts';
import './title-tool.css';

interface Props {
  item: Draft;
  editable: boolean;
  act: RunAction;
  apply: ChangeForm;
}

/** Proposes titles below the title field. A click on one puts it into the field. */
export function BuilderTitleTool({ item, editable, act, apply }: Props) {
  const [reply, setReply] = useState<TitleSuggestions | null>(null);
  // After a switch to another draft the old reply is still in the state. Comparing the ids hides
  // it, so a title made for one product can't be put into another.
  const suggestions = reply?.id === item.id ? reply : null;
  // A missing title and one made of spaces both count as none. The button is then disabled,
  // because the suggestions start from the present title.
  const untitled = !item.form.title?.trim();

  const suggest = async () => {
    // The id and revision come from the draft that `act` passes in, not from the `item` of this
    // render.
    const titles = await act(({ id, revision }) => invokeInBackground('builder.titles', { id, revision }));
    // Without a result the earlier suggestions stay on screen.
    if (titles) setReply(titles);
  };

  return (
    <div className="title-tool">
      <div className="controls">
        <ActionButton
          type="text"
          size="small"
          title="根据当前标题推荐，采用后可撤销"
          disabled={!editable || untitled}
          disabledReason={untitled ? '请先填写商品标题' : undefined}
          onClick={() => void suggest()}
        >
          {suggestions ? '换一批标题' : '推荐标题'}
        </ActionButton>
        {suggestions && (
          <>
            <ActionButton
              size="small"
              title={suggestions.recommended}
              disabled={!editable}
              onClick={() => apply({ title: suggestions.recommended })}
            >
              采用首选标题
            </ActionButton>
            <ActionButton size="small" type="text" onClick={() => setReply(null)}>
              收起
            </ActionButton>
          </>
        )}
      </div>
      {suggestions && (
        <div className="title-tool-suggestions">
          {suggestions.notice && <p className="hint">{suggestions.notice}</p>}
          {suggestions.titles.map((title, index) => (
            <div className="title-tool-suggestion" key={title}>
              <span>
                {index + 1}. {title}
                {title === suggestions.recommended && <em className="title-tool-best">首选</em>}
              </span>
              <ActionButton size="small" disabled={!editable} onClick={() => apply({ title })}>
                采用{index + 1}
              </ActionButton>
            </div>
          ))}
        </div>
      )}
    </div>
  );
}
