/*
 * Lists the saved plans of images in a field and switches the product to the one chosen. The order
 * is kept only here and affects nothing but the list, while the current plan comes from the draft.
 * The field therefore moves to another plan only once the draft itself has changed.
 */
import { Segmented, Select } from 'antd';
import { useState } from 'react';
import type { ListedImagePlan } from '../../../../contract/images/saved-plans.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { editedDraft, SUITE_PLACE, saveDraft } from '../edit-planned-images.ts';

type Order = 'updated' | 'created';

/** The saved versions of the planned images. A single one needs no choice. */
export function SuiteVersions({ product }: { product: OpenProduct }) {
  const state = useProduct(product);
  const [order, setOrder] = useState<Order>('updated');
  const versions = state.job?.preparation.image_plans ?? [];
  const draft = editedDraft(state);
  // Stands below the hooks, which have to run even when nothing is shown.
  if (!draft || versions.length < 2) return null;
  // A plan without a time of update is sorted by its creation in both orders, and one with neither
  // time goes to the end.
  const timeOf = ({ updated_at = '', created_at = '' }: ListedImagePlan) =>
    (order === 'updated' && updated_at) || created_at;
  // Newest first. The times are compared as text, and the sorted copy leaves the list in the
  // product's state untouched.
  const sorted = versions.toSorted((a, b) => timeOf(b).localeCompare(timeOf(a)));

  // Saving has to come first and succeed: after a failed save there is no switch, and the seller
  // stays with the current plan.
  const open = async (image_plan_id: string) => {
    // What the seller has changed stays in its version.
    if (!(await saveDraft(product))) return;
    const request = { operation: 'switch', image_plan_id } as const;
    await product.act('sop.preparation_image_workbench', request, { place: SUITE_PLACE });
  };
  return (
    <span className="suite-versions">
      当前图片规划
      <Select
        aria-label="当前图片规划"
        size="small"
        showSearch={{ optionFilterProp: 'label' }}
        popupMatchSelectWidth={280}
        disabled={!state.editable}
        value={draft.image_plan_id}
        options={sorted.map(({ image_plan_id, plan_name = '', description }) => ({
          value: image_plan_id,
          label: plan_name,
          title: description || plan_name,
        }))}
        onChange={open}
        popupRender={list => (
          <>
            <Segmented
              block
              size="small"
              value={order}
              options={[
                { value: 'updated', label: '最近更新' },
                { value: 'created', label: '最近创建' },
              ]}
              onChange={setOrder}
            />
            {list}
          </>
        )}
      />
    </span>
  );
}
