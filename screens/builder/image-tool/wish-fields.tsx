/*
 * Shows a wish and reports each pick to the owner, keeping no state of its own: a select changes
 * only when the new wish comes back as a prop. The scene decides which other selects appear.
 */
import { Select } from 'antd';
import type { ImageWish } from './order-image.ts';
import { builderImageScenes, builderPatternKinds, PLACES } from './scenes.ts';

interface Props {
  wish: ImageWish;
  disabled: boolean;
  /**
   * Gets just the picked field. A new scene can also move the category to its usual one, so the
   * place is best picked after the scene.
   */
  choose(wish: Partial<ImageWish>): void;
}

/** What a new image shows and where it will stand. Usually nothing has to be chosen. */
export function WishFields({ wish: { scene, option, category }, disabled, choose }: Props) {
  return (
    <>
      <Select
        className="image-tool-scene"
        aria-label="生成内容"
        options={builderImageScenes}
        value={scene}
        disabled={disabled}
        onChange={scene => choose({ scene })}
      />
      {scene === 'sku_pattern' && (
        <Select
          className="image-tool-choice"
          aria-label="图案种类"
          options={builderPatternKinds}
          value={option}
          disabled={disabled}
          onChange={option => choose({ option })}
        />
      )}
      {scene !== 'video_ad' && (
        <Select
          className="image-tool-choice"
          aria-label="图片位置"
          options={PLACES}
          value={category}
          disabled={disabled}
          onChange={category => choose({ category })}
        />
      )}
    </>
  );
}
