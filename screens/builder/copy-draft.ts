import { message } from 'antd';
import type { DraftEditor } from './draft-editor/index.ts';

/** Opens a copy of the open draft. It looks like the original, so the seller is told. */
export async function copyDraft(editor: DraftEditor): Promise<void> {
  const original = editor.state().draft?.id;
  await editor.createDraft('copy');
  if (editor.state().draft?.id !== original) void message.success('已复制，正在填写新商品');
}
