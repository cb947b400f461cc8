import { Checkbox, Select } from 'antd';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import { type StoreRecord, storeEnabled, storeLabel } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { EditorState } from './draft-editor/index.ts';
import './stores-field.css';

interface Props extends Pick<EditorState, 'stores' | 'storesFailure' | 'readingStores' | 'editable'> {
  /** The ids of the stores in which the draft will be listed. */
  chosen: string[];
  choose(ids: string[]): void;
  readStores(): unknown;
}

/** The id of the field, whatever it looks like. Messages lead to it. */
const FIELD = 'builder-stores';
const LABEL = '任务店铺';
const DISABLED = '停用';
/** In place of the name of a chosen store that was removed since. */
const GONE = '已不在店铺列表中的店铺';

/** More stores are chosen from a list, in which the seller can search. */
const MOST_TICKS = 8;

/** The target stores of a draft. */
export function StoresField(props: Props) {
  const { stores, storesFailure } = props;
  if (!stores && storesFailure && storesFailure !== SETUP_REQUIRED_PHRASE) return <UnreadStores {...props} />;
  const hasTicks = stores && stores.length > 0 && stores.length <= MOST_TICKS;
  return hasTicks ? <StoreTicks {...props} stores={stores} /> : <StoreList {...props} />;
}

function StoreTicks({ stores, editable, chosen, choose }: Props & { stores: StoreRecord[] }) {
  const ticks = [
    ...stores.map(store => ({
      id: store.record_id,
      text: storeLabel(store),
      closed: storeEnabled(store) ? '' : DISABLED,
    })),
    ...goneStores(chosen, stores).map(id => ({ id, text: GONE, closed: '' })),
  ];
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a frame and a width of its own
    <div id={FIELD} className="store-ticks" role="group" aria-label={LABEL}>
      {ticks.map(({ id, text, closed }) => {
        const isChosen = chosen.includes(id);
        return (
          <Checkbox
            key={id}
            title={text}
            checked={isChosen}
            // A chosen store that was disabled later can still be removed.
            disabled={!editable || (closed !== '' && !isChosen)}
            onChange={() => choose(isChosen ? chosen.filter(other => other !== id) : [...chosen, id])}
          >
            <span>{text}</span>
            {closed && <small>{closed}</small>}
          </Checkbox>
        );
      })}
    </div>
  );
}

function StoreList({ stores, storesFailure, readingStores, editable, chosen, choose }: Props) {
  return (
    <Select
      id={FIELD}
      className="store-list"
      aria-label={LABEL}
      mode="multiple"
      maxTagCount="responsive"
      maxTagPlaceholder={hidden => `+${hidden.length}`}
      placeholder={chosen.length > 0 ? `已选 ${chosen.length} 家店铺` : '选择要上架的店铺'}
      notFoundContent={noStores(stores, storesFailure)}
      loading={readingStores}
      disabled={!editable}
      showSearch={{ optionFilterProp: 'label' }}
      options={
        stores
          ? [
              ...stores.map(store => ({
                value: store.record_id,
                label: storeEnabled(store) ? storeLabel(store) : `${storeLabel(store)} · ${DISABLED}`,
                // A chosen store that was disabled later can still be removed.
                disabled: !storeEnabled(store) && !chosen.includes(store.record_id),
              })),
              ...goneStores(chosen, stores).map(id => ({ value: id, label: GONE })),
            ]
          : []
      }
      // The names of the chosen stores are known only when the list has been read.
      value={stores ? chosen : []}
      onChange={choose}
      // Otherwise Tab would first choose or drop the store that is marked in the open list.
      onInputKeyDown={event => event.key === 'Tab' && event.stopPropagation()}
    />
  );
}

function goneStores(chosen: string[], stores: StoreRecord[]): string[] {
  return chosen.filter(id => stores.every(({ record_id }) => record_id !== id));
}

/** In the place of the field, so that nothing moves. */
function UnreadStores({ storesFailure, readingStores, readStores }: Props) {
  return (
    <div className="stores-unread" role="alert">
      <span title={storesFailure}>没能读到店铺列表</span>
      <ActionButton size="small" loading={readingStores} onClick={() => void readStores()}>
        重新读取
      </ActionButton>
    </div>
  );
}

function noStores(stores: EditorState['stores'], failure: string): string {
  if (stores) return stores.length > 0 ? '没有找到这家店铺' : '还没有店铺';
  return failure || '正在读取店铺列表…';
}
