/*
 * Asks for a name and a description and sends the planned images to the workbench as a new
 * version. The dialog closes itself only when that request succeeds; otherwise it stays open with
 * what was typed, and the outcome appears below the fields.
 */
import { Input } from 'antd';
import { useState } from 'react';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import { ActionModal, useFocusAfter } from '../../../kit/actions/index.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { DESIGNED, draftContent } from '../edit-planned-images.ts';

interface Props {
  product: OpenProduct;
  draft: ImageDraft;
  close(): void;
}

/**
 * The outcome is written, shown and cleared under this one key, so the three uses have to match.
 */
const SAVE_AS_PLACE = 'images.save_as';

/** Saves the planned images as another version, and goes on with that one. */
export function SaveAsDialog({ product, draft, close }: Props) {
  const { image_plan_id, plan_name: current = '当前图片规划' } = draft;
  useFocusAfter();
  const { outcomes } = useProduct(product);
  // Read once, when the dialog is mounted. A later change of the plan's name doesn't overwrite
  // what the seller types.
  const [name, setName] = useState(`${current}副本`);
  const [description, describe] = useState('');
  // The same request again makes no second version.
  const [operation_id] = useState(() => crypto.randomUUID());
  const plan_name = name.trim();
  // Clears the outcome as well, since it is kept with the product and would greet the seller at
  // the next opening.
  const leave = () => {
    product.tell(SAVE_AS_PLACE, null);
    close();
  };
  const save = async () => {
    const version = { plan_name, description: description.trim(), operation_id, image_plan_id };
    // The version comes after the draft's content, so its name, description and plan id win over
    // fields of the same name. DESIGNED comes last and wins over both.
    const request = {
      operation: 'save_as',
      ...draftContent(product.state()),
      ...version,
      ...DESIGNED,
    } as const;
    const options = { place: SAVE_AS_PLACE, saves: ['image_draft' as const] };
    if (await product.act('sop.preparation_image_workbench', request, options)) leave();
  };
  return (
    <ActionModal
      open
      title="另存图片规划"
      okText="另存"
      okButtonProps={{ disabled: plan_name === '' }}
      onOk={save}
      onCancel={leave}
    >
      <div className="suite-save-as">
        <p className="hint">原规划：{current}</p>
        <Input
          autoFocus
          aria-label="新图片规划名称"
          placeholder="新图片规划名称"
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <Input.TextArea
          rows={3}
          aria-label="新图片规划说明"
          placeholder="说明，可以不填"
          value={description}
          onChange={({ target }) => describe(target.value)}
        />
        <OutcomeLine outcome={outcomes[SAVE_AS_PLACE]} />
      </div>
    </ActionModal>
  );
}
