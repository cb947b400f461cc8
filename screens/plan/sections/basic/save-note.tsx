import { useState } from 'react';
import type { ProductState } from '../../open-product/index.ts';

/** Tells that nothing has to be saved by hand. Why a save has failed stands at the lower edge of the window. */
export function SaveNote({ saving, saveFailure }: Pick<ProductState, 'saving' | 'saveFailure'>) {
  const [hasSaved, setHasSaved] = useState(saving);
  if (saving && !hasSaved) setHasSaved(true);
  if (saveFailure) return <span className="basic-unsaved">未保存</span>;
  if (saving) return <span key="saving">正在保存…</span>;
  return <span>{hasSaved ? '已保存' : '修改后自动保存'}</span>;
}
