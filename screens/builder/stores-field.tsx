import { Select } from 'antd';
import { SETUP_REQUIRED_PHRASE } from '../../contract/phrases.ts';
import { storeEnabled, storeLabel } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { EditorState } from './draft-editor/index.ts';
import './target-bar.css';

interface Props extends Pick<EditorState, 'stores' | 'storesFailure' | 'readingStores' | 'editable'> {
  /** The ids of the stores in which the draft will be listed. */
  chosen: string[];
  choose(ids: string[]): void;
  readStores(): unknown;
}

/** The target stores of a draft. Its label has the id "builder-stores". */
export function StoresField(props: Props) {
  const { stores, storesFailure, readingStores, editable, chosen, choose } = props;
  if (!stores && storesFailure && storesFailure !== SETUP_REQUIRED_PHRASE) return <UnreadStores {...props} />;
  return (
    <Select
      id="builder-stores"
      className="target-bar-stores"
      aria-label="任务店铺"
      mode="multiple"
      maxTagCount="responsive"
      maxTagPlaceholder={hidden => `+${hidden.length}`}
      placeholder={chosen.length > 0 ? `已选 ${chosen.length} 家店铺` : '选择要上架的店铺'}
      notFoundContent={noStores(stores, storesFailure)}
      loading={readingStores}
      disabled={!editable}
      showSearch={{ optionFilterProp: 'label' }}
      options={stores?.map(store => ({
        value: store.record_id,
        label: storeLabel(store),
        // A chosen store that was disabled later can still be removed.
        disabled: !storeEnabled(store) && !chosen.includes(store.record_id),
      }))}
      // The names of the chosen stores are known only when the list has been read.
      value={stores ? chosen : []}
      onChange={choose}
      // Otherwise Tab would first choose or drop the store that is marked in the open list.
      onInputKeyDown={event => event.key === 'Tab' && event.stopPropagation()}
    />
  );
}

/** In the place of the field, so that nothing moves. */
function UnreadStores({ storesFailure, readingStores, readStores }: Props) {
  return (
    <div className="target-bar-stores target-bar-unread" role="alert">
      <span title={storesFailure}>店铺列表没有读取成功</span>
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
