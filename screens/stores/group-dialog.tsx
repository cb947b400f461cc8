/*
 * Lets the seller pick a known group for a store or type a name. Both fields write to the same
 * name, which starts as the present group of the store. After a save the parent gets the new group
 * and has to take the dialog away itself; after a failure the dialog stays, with the reason below
 * the field, and the save can be tried again.
 */
import { Input, message, Select } from 'antd';
import { useId, useState } from 'react';
import { LONGEST_GROUP } from '../../contract/limits.ts';
import { type StoreRecord, storeLabel } from '../../contract/stores.ts';
import { ActionModal, useFocusAfter } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { storeGroup } from '../kit/store-filter.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import { SAVE_LIMIT } from '../kit/time-limit.ts';

interface Props {
  store: StoreRecord;
  groups: { value: string; label: string }[];
  onSaved: (group: string) => void;
  onClose: () => void;
}

/** Puts a store into a group, an old or a new one. */
export function GroupDialog({ store, groups, onSaved, onClose }: Props) {
  const id = useId();
  useFocusAfter();
  const [name, setName] = useState(() => storeGroup(store));
  const [saving, setSaving] = useState(false);
  const [failure, setFailure] = useState('');

  async function saveStoreGroup() {
    // Enter in the name field calls this directly, past the loading state of the button, so a
    // second save has to be stopped here.
    if (saving) return;
    setSaving(true);
    setFailure('');
    try {
      const { record_id } = store;
      await invokeInBackground('stores.group.set', { record_id, group_name: name }, SAVE_LIMIT);
      void message.success('店铺分组已保存');
      // The command was sent the name as typed, while the parent gets it without outer spaces.
      onSaved(name.trim());
    } catch (error) {
      tellFailure(error);
      setFailure(userErrorText(error));
      // Released only after a failure. After a success it stays set, so nothing is saved twice
      // before the dialog is gone.
      setSaving(false);
    }
  }

  return (
    <ActionModal
      open
      title="设置店铺分组"
      okText="保存"
      cancelText="取消"
      confirmLoading={saving}
      onOk={() => void saveStoreGroup()}
      onCancel={onClose}
    >
      <div className="store-group">
        <p>{storeLabel(store)}</p>
        <label htmlFor={`${id}-known`}>已有分组</label>
        <Select
          id={`${id}-known`}
          placeholder="选择已有分组"
          allowClear
          options={groups}
          value={groups.find(({ value }) => value === name)?.value}
          onChange={(group = '') => setName(group)}
        />
        <label htmlFor={`${id}-name`}>分组名称</label>
        <Input
          id={`${id}-name`}
          placeholder="输入新分组，留空则不分组"
          maxLength={LONGEST_GROUP}
          value={name}
          onChange={({ target }) => setName(target.value)}
          onPressEnter={() => void saveStoreGroup()}
        />
        <small role="alert">{failure}</small>
      </div>
    </ActionModal>
  );
}
