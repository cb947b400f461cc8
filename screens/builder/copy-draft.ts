import { message } from 'antd';
import { targetStores } from '../../contract/listings/drafts.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import { focusBuilderField } from './focus-field.ts';

/** Opens a copy of the open draft. It looks like the original, so the seller is told. */
export async function copyDraft(editor: DraftEditor): Promise<void> {
  const original = editor.state().draft;
  await editor.createDraft('copy');
  const { draft } = editor.state();
  if (!draft || draft.id === original?.id) return;
  // The pressed button may be gone.
  focusBuilderField('target');
  const hasStores = targetStores(draft.form).length > 0;
  const hadOwnOffers = Object.keys(original?.form.store_overrides ?? {}).length > 0;
  const lost = hadOwnOffers ? '。单店的价格和库存没有复制' : '';
  void message.success(`${hasStores ? '已复制，正在填写新商品' : '已复制，请为新商品选择店铺'}${lost}`);
}
