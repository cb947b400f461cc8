import type { ProductState } from '../../open-product/index.ts';

/** Tells that nothing has to be saved by hand. Why a save has failed stands at the lower edge of the window. */
export function SaveNote({ saving, saveFailure }: Pick<ProductState, 'saving' | 'saveFailure'>) {
  if (saveFailure) return <span className="basic-unsaved">未保存</span>;
  return <span title="修改后自动保存">{saving ? '正在保存…' : '已保存'}</span>;
}
