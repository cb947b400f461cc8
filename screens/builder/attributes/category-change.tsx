import { Alert } from 'antd';
import { useState } from 'react';
import { categoryNames, type DraftForm } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';

/** After another category was chosen, the attributes keep their values. Asks the seller to check them. */
export function CategoryChange({ form }: { form: DraftForm }) {
  const [changed, hide] = useCategoryChange(form);
  return (
    changed && (
      <Alert
        type="info"
        showIcon
        title="类目已更换，已填写的属性值都保留着，请核对是否仍然适用。"
        action={
          <ActionButton size="small" onClick={hide}>
            知道了
          </ActionButton>
        }
      />
    )
  );
}

/** Whether the category has changed since values were filled in. The seller can hide this notice. */
function useCategoryChange(form: DraftForm): [changed: boolean, hide: () => void] {
  const names = categoryNames(form);
  // Until all levels are chosen, the values still belong to the category before.
  const category = names.every(Boolean) ? JSON.stringify(names) : '';
  const [last, setLast] = useState({ category, changed: false });
  if (category && last.category !== category) {
    const filled = form.attributes?.some(({ value }) => value !== '') ?? false;
    setLast({ category, changed: last.changed || (last.category !== '' && filled) });
  }
  return [last.changed, () => setLast({ ...last, changed: false })];
}
