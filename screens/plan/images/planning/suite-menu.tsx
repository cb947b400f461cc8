import { EllipsisOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { useState } from 'react';
import { ImageChannelDialog } from '../../../images/channel-editor/index.ts';
import { ActionModal, ask, MenuButton, useFocusAfter } from '../../../kit/actions/index.ts';
import { readImageChannels } from '../../image-source.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { draftContent, editedDraft, isHandedOver, SUITE_PLACE } from '../edited-draft.ts';

const DESIGNED = { image_system_version: 2 } as const;

/** What is rarely done with planned images. */
export function SuiteMenu({ product }: { product: OpenProduct }) {
  const state = useProduct(product);
  const [dialog, open] = useState<'save_as' | 'channels' | null>(null);
  const { job, editable } = state;
  const draft = editedDraft(state);
  if (!job || !draft) return null;
  const isAdopted = isHandedOver(job);
  const actions: Record<string, () => unknown> = {
    plan: () => (isAdopted ? createVersion(product) : planAnew(product)),
    save_as: () => open('save_as'),
    channels: () => open('channels'),
  };
  return (
    <>
      <MenuButton
        icon={<EllipsisOutlined />}
        aria-label="更多操作 图片规划"
        menu={{
          items: [
            { key: 'plan', label: isAdopted ? '创建新的图片规划版本' : '重新规划…', disabled: !editable },
            { key: 'save_as', label: '另存为…', disabled: !editable },
            { key: 'channels', label: '图片渠道…' },
          ],
          onClick: ({ key }) => void actions[key]?.(),
        }}
      />
      {dialog === 'save_as' && (
        <SaveAsDialog
          product={product}
          current={draft.plan_name ?? '当前图片规划'}
          close={() => open(null)}
        />
      )}
      <ImageChannelDialog
        open={dialog === 'channels'}
        onClose={() => open(null)}
        onSaved={() => void readImageChannels(product.id)}
      />
    </>
  );
}

/** A version that the seller can change, made from the images that were handed over. */
export function createVersion(product: OpenProduct) {
  const request = { operation: 'create', ...DESIGNED } as const;
  return product.act('sop.preparation_image_workbench', request, { place: SUITE_PLACE });
}

async function planAnew(product: OpenProduct): Promise<void> {
  const agreed = await ask({
    title: '重新规划全部图片？',
    content: '每张图片都会按现在的商品资料重新规划。\n你改过的文字、备注、照片和顺序会丢失。',
    okText: '重新规划',
    cancelText: '返回',
    danger: true,
  });
  if (!agreed) return;
  const request = { operation: 'generate', ...draftContent(product.state()), ...DESIGNED } as const;
  await product.act('sop.preparation_image_workbench', request, {
    place: SUITE_PLACE,
    saves: ['image_draft'],
    done: '已重新规划全部图片',
  });
}

interface DialogProps {
  product: OpenProduct;
  /** The name of the version that is open. */
  current: string;
  close(): void;
}

const SAVE_AS_PLACE = 'images.save_as';

function SaveAsDialog({ product, current, close }: DialogProps) {
  useFocusAfter();
  const { outcomes } = useProduct(product);
  const [name, setName] = useState(`${current}副本`);
  const [description, describe] = useState('');
  // The same request again makes no second version.
  const [operation_id] = useState(() => crypto.randomUUID());
  const plan_name = name.trim();
  const leave = () => {
    product.tell(SAVE_AS_PLACE, null);
    close();
  };
  const save = async () => {
    const state = product.state();
    const image_plan_id = editedDraft(state)?.image_plan_id;
    const version = { plan_name, description: description.trim(), operation_id, image_plan_id };
    const request = { operation: 'save_as', ...draftContent(state), ...version, ...DESIGNED } as const;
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
