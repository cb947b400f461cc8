/*
 * Offers the steps that concern a whole plan of images: planning it anew, making a new version,
 * saving it under another name and setting up image channels. What the first menu entry does
 * depends on the draft: a promoted one is left alone and gets a new version, any other is planned
 * again after a question. The requests go to the same workbench command and report at SUITE_PLACE,
 * except for saving as, which has its own dialog and place.
 */
import { EllipsisOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { areAllDrawn, areDesigned } from '../../../../contract/images/drawn-images.ts';
import { ImageChannelDialog } from '../../../image-channels/index.ts';
import { ActionButton, ask, MenuButton, RunButton } from '../../../kit/actions/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { DESIGNED, draftContent, editedDraft, SUITE_PLACE } from '../edit-planned-images.ts';
import { openSet, readPayers } from '../oneclick/open-sets.ts';
import { SaveAsDialog } from './save-as-dialog.tsx';

/** What is rarely done with planned images. */
export function SuiteMenu({ product }: { product: OpenProduct }) {
  const state = useProduct(product);
  // One state for both dialogs, so opening one from this menu can't leave the other open.
  const [dialog, open] = useState<'save_as' | 'channels' | null>(null);
  const { editable } = state;
  const draft = editedDraft(state);
  if (!draft) return null;
  const isAdopted = draft.state === 'promoted';
  const isDrawn = areAllDrawn(draft);
  // The names here have to equal the keys of the menu items below, because a click is looked up by
  // its key.
  const actions: Record<string, () => unknown> = {
    plan: () => (isAdopted ? createVersion(product) : planAnew(product, isDrawn)),
    save_as: () => open('save_as'),
    channels: () => open('channels'),
  };
  // The dialog for saving is mounted anew at each opening and so starts with fresh fields. The one
  // for channels stays mounted and is told whether it is open; once it has saved, the payers are
  // read again.
  return (
    <>
      <MenuButton
        icon={<EllipsisOutlined />}
        aria-label="更多操作 图片规划"
        menu={{
          items: [
            {
              key: 'plan',
              label: isAdopted ? '创建新的图片规划版本' : isDrawn ? '改由AI制作…' : '重新规划…',
              disabled: !editable,
            },
            { key: 'save_as', label: '另存为…', disabled: !editable },
            { key: 'channels', label: '图片渠道…' },
          ],
          onClick: ({ key }) => void actions[key]?.(),
        }}
      />
      {dialog === 'save_as' && <SaveAsDialog product={product} draft={draft} close={() => open(null)} />}
      <ImageChannelDialog
        open={dialog === 'channels'}
        onClose={() => open(null)}
        onSaved={() => readPayers(openSet(product))}
      />
    </>
  );
}

/** What the seller can do with images that were handed over: they can't be changed any more. */
export function AdoptedSteps({ product }: { product: OpenProduct }) {
  const state = useProduct(product);
  const [inDialog, openDialog] = useState(false);
  const draft = editedDraft(state);
  // Shared by both buttons, so they are enabled and disabled together.
  const button = { size: 'small', disabled: !state.editable } as const;
  return (
    <>
      <StatusTag kind="neutral">已采用版本</StatusTag>
      <RunButton {...button} run={() => createVersion(product)}>
        创建新的图片规划版本
      </RunButton>
      <ActionButton {...button} onClick={() => openDialog(true)}>
        另存为
      </ActionButton>
      {inDialog && draft && <SaveAsDialog product={product} draft={draft} close={() => openDialog(false)} />}
    </>
  );
}

/** A version that the seller can change, made from the images that were handed over. */
export function createVersion(product: OpenProduct) {
  const draft = editedDraft(product.state());
  // Spreading false or undefined adds nothing, so DESIGNED is sent only if there is a draft and
  // its images are designed.
  const request = { operation: 'create', ...(draft && areDesigned(draft) && DESIGNED) } as const;
  return product.act('sop.preparation_image_workbench', request, { place: SUITE_PLACE });
}

/** Images that templates draw are designed instead, so an image service makes them. */
async function planAnew(product: OpenProduct, isDrawn: boolean): Promise<void> {
  // Replanning discards the seller's own changes, so nothing is sent before this is answered. The
  // line about costs is added only for images that are drawn now.
  const agreed = await ask({
    title: isDrawn ? '全部图片改由AI制作？' : '重新规划全部图片？',
    content: [
      '每张图片都会按现在的商品资料重新规划。',
      ...(isDrawn ? ['它们由图片渠道制作，开始前会先问费用。'] : []),
      '你改过的文字、备注、照片和顺序会丢失。',
    ].join('\n'),
    okText: isDrawn ? '改由AI制作' : '重新规划',
    cancelText: '返回',
    danger: true,
  });
  if (!agreed) return;
  // The content is read after the answer, from the product's state at that moment and not from the
  // render in which the menu was opened.
  const request = { operation: 'generate', ...draftContent(product.state()), ...DESIGNED } as const;
  await product.act('sop.preparation_image_workbench', request, {
    place: SUITE_PLACE,
    saves: ['image_draft'],
    done: '已重新规划全部图片',
  });
}
