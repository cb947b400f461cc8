/*
 * Shows the target stores and the publishing day of a draft, and lets the seller change both. The
 * stores field and the button that selects all enabled stores both go through `chooseStores`. The
 * day shown is worked out during rendering and may not be in the form yet, so an effect stores it
 * once a store is chosen and no work is running. Edits go to the editor, and the card draws what
 * comes back in its props.
 */
import { useEffect } from 'react';
import { type Draft, targetStores } from '../../contract/listings/drafts.ts';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import { storeEnabled } from '../../contract/stores.ts';
import { DayField } from '../builder/day-field.tsx';
import type { DraftEditor, EditorState } from '../builder/draft-editor/index.ts';
import { chooseStores } from '../builder/store-prices-and-stocks.ts';
import { StoresField } from '../builder/stores-field.tsx';
import { publishDay, usualStoresNote } from '../builder/usual-stores-and-day.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate, PlanHandoff } from '../kit/navigate.ts';
import { Card, SampleTag } from '../kit/page/index.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';

interface Props {
  state: EditorState;
  draft: Draft;
  editor: DraftEditor;
  handoff: PlanHandoff;
  navigate: Navigate;
  /** Something is being done with the product. */
  inWork: boolean;
}

/** Where and when the product will be listed. */
export function StoresAndDayCard({ state, draft, editor, handoff, navigate, inWork }: Props) {
  const { stores, storesFailure, editable } = state;
  const { form } = draft;
  const chosen = targetStores(form);
  // Empty as long as the stores haven't been read, just as when none of them is enabled.
  const enabled = stores?.filter(storeEnabled).map(({ record_id }) => record_id) ?? [];
  // Extra chosen stores don't matter: with a and b enabled, choosing a, b and c counts as all,
  // choosing only a doesn't. For an empty list `every` is true, so the button is disabled then as
  // well, and the length of `enabled` decides which reason it gives.
  const hasAll = enabled.every(id => chosen.includes(id));
  // An editable draft shows the day from `publishDay`, any other one the day it has stored.
  const publish_date = editable ? publishDay(form) : (form.publish_date ?? '');
  // Only what is stored can be checked for the stores. While somebody else is at work, the listing stays as it is.
  const isDue = chosen.length > 0 && !inWork && publish_date !== form.publish_date;
  // The edit has to wait until after rendering, since it changes the draft that is being drawn.
  // Once the form holds the shown day, `isDue` is false and nothing more is sent.
  useEffect(() => {
    if (isDue) editor.editBuilderForm({ publish_date });
  }, [editor, isDue, publish_date]);
  return (
    <Card
      id="builder-edit-target"
      title="目标店铺 / 平台"
      note={
        <>
          平台：{handoff.target_platform} <SampleTag /> {usualStoresNote(draft)}
        </>
      }
      actions={
        <>
          <DayField draft={draft.id} day={publish_date} editable={editable} editor={editor} />
          <ActionButton
            disabled={!editable || hasAll}
            disabledReason={
              editable ? (enabled.length > 0 ? '已选择全部可用店铺' : '没有可用的店铺') : undefined
            }
            onClick={() => chooseStores(editor, enabled)}
          >
            一键全选可用店铺
          </ActionButton>
        </>
      }
    >
      <StoresField
        {...state}
        chosen={chosen}
        choose={ids => chooseStores(editor, ids)}
        readStores={editor.readStores}
      />
      {storesFailure === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
    </Card>
  );
}
