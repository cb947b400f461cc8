/*
 * Builds the fold for the seller's free text, which is read from the intake's state and written
 * back to it with each keystroke.
 */
import { Input } from 'antd';
import type { EntriesProps } from './entries.tsx';
import type { Fold } from './folds.tsx';

/** What the seller adds in their own words. */
export function materialsFold({ intake, state, isLocked }: EntriesProps): Fold {
  // Spaces alone open the fold but give no note: "  " differs from '', yet trims to '', which
  // `Folds` doesn't show.
  const { materials } = state;
  const title = '补充商品资料';
  return {
    title,
    note: materials.trim() && '已填写',
    isOpen: materials !== '',
    content: (
      <>
        <details>
          <summary>方案怎样使用这些资料</summary>
          <p className="hint">
            正常流程默认采用更优方案：参考商品只用于结构、差评和场景分析，本款标题、价格、库存、品牌、资质、SKU及性能只使用本款已确认资料。可在下方补充本款事实，生成方案时一次落位到商品基础信息、文案信息、图片素材和方案检查。
          </p>
        </details>
        <Input.TextArea
          aria-label={title}
          rows={3}
          placeholder="模板里没有的卖点、材质或用法，可以不填"
          value={materials}
          disabled={isLocked}
          onChange={({ target }) => intake.enter({ materials: target.value })}
        />
      </>
    ),
  };
}
