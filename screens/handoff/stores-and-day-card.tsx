/*
 * Lets the seller choose the target stores and the publication date, and writes both straight into
 * the draft through editBuilderForm. The card keeps no state of its own: the choice is read back
 * from the form at each render. The date field is keyed by the draft's id, so it is mounted afresh
 * for another draft. An alert appears only when reading the stores failed with the setup phrase;
 * other failures are left to the store field, which gets the whole state.
 */
import { type Draft, targetStores } from '../../contract/drafts.ts';
import { SETUP_REQUIRED_PHRASE } from '../../contract/phrases.ts';
import { storeEnabled } from '../../contract/stores.ts';
import type { DraftEditor, EditorState } from '../builder/draft-editor/index.ts';
import { inStores } from '../builder/store-prices-and-stocks.ts';
import { StoresField } from '../builder/stores-field.tsx';
import { ActionButton } from '../kit/actions/index.ts';
import { DateField } from '../kit/date-field.tsx';
import type { Navigate, PlanHandoff } from '../kit/navigate.ts';
import { Card } from '../kit/page/index.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';

interface Props {
  state: EditorState;
  draft: Draft;
  editor: DraftEditor;
  handoff: PlanHandoff;
  navigate: Navigate;
}

/** Where and when the product will be listed. */
export function StoresAndDayCard({ state, draft, editor, handoff, navigate }: Props) {
  const { stores, storesFailure, editable } = state;
  const { form } = draft;
  const chosen = targetStores(form);
  // Stores that weren't read yet give an empty list, just like stores of which none is enabled.
  const enabled = stores?.filter(storeEnabled).map(({ record_id }) => record_id) ?? [];
  // An empty list passes as well, which disables the button when there is nothing to select.
  // Further chosen stores don't matter: with a and b enabled, choosing a, b and c counts as all,
  // choosing only a doesn't.
  const hasAll = enabled.every(id => chosen.includes(id));
  return (
    <Card title="目标店铺 / 平台" note={`平台：${handoff.target_platform}`}>
      <div className="controls" id="builder-edit-target">
        <label htmlFor="builder-stores">目标店铺</label>
        <StoresField
          {...state}
          chosen={chosen}
          choose={ids => editor.editBuilderForm(inStores(ids))}
          readStores={editor.readStores}
        />
        <ActionButton
          disabled={!editable || hasAll}
          disabledReason={
            editable ? (enabled.length > 0 ? '已选择全部可用店铺' : '没有可用的店铺') : undefined
          }
          onClick={() => editor.editBuilderForm(inStores(enabled))}
        >
          一键全选可用店铺
        </ActionButton>
        <label htmlFor="builder-date">发布日期</label>
        <DateField
          key={draft.id}
          id="builder-date"
          label="发布日期"
          placeholder="如：2027-01-05"
          disabled={!editable}
          value={form.publish_date ?? ''}
          change={publish_date => editor.editBuilderForm({ publish_date })}
        />
      </div>
      {storesFailure === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
    </Card>
  );
}
