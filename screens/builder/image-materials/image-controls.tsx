/*
 * Draws the category select and the buttons of one image card, and turns each use into a builder
 * command or a move. Classifying and replacing run through `change`, whose task takes the draft id
 * from the draft it is handed. Moving goes to the list's `move`, the same callback that dragging
 * uses.
 */
import { Button, Select } from 'antd';
import { memo } from 'react';
import type { AssetCategory } from '../../../contract/listings/drafts.ts';
import { builderImageCategories } from '../../../contract/readiness/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { NO_LIMIT } from '../../kit/time-limit.ts';
import type { ChangeImages } from './previews.tsx';

interface Props {
  id: string;
  name: string;
  category: AssetCategory;
  /** The images beside it. */
  before?: string;
  after?: string;
  move: (moved: string, onto: string) => void;
  change: ChangeImages;
}

const CATEGORIES = [...builderImageCategories];

/** The buttons and the category of one image. */
export const ImageControls = memo(({ id, name, category, before, after, move, change }: Props) => {
  // Also serves 停用, which is just a change to the category `unused`.
  const classify = (category: AssetCategory) =>
    void change(draft => invokeInBackground('builder.classify', { id: draft.id, asset_id: id, category }));
  // Unlike classifying, this sends the draft's revision too, read when the task runs and not when
  // the button was drawn.
  const replace = () =>
    void change(draft =>
      invokeInBackground(
        'builder.pick_images',
        { id: draft.id, revision: draft.revision, replace_id: id },
        NO_LIMIT,
      ),
    );
  const button = (label: string, usable: boolean, onClick: () => void) => (
    <Button size="small" autoInsertSpace={false} disabled={!usable} onClick={onClick}>
      {label}
    </Button>
  );
  // Without a neighbour on that side the button is disabled: the first of three main images can't
  // go 前移, and 后移 puts it in second place.
  const moveButton = (label: string, onto?: string) =>
    button(label, Boolean(onto), () => onto && move(id, onto));
  return (
    <>
      <Select
        size="small"
        aria-label={`图片用途-${name}`}
        options={CATEGORIES}
        value={category}
        onChange={classify}
      />
      <div className="image-buttons">
        {category === 'main' && moveButton('前移', before)}
        {category === 'main' && moveButton('后移', after)}
        {button('替换', true, replace)}
        {button('停用', category !== 'unused', () => classify('unused'))}
      </div>
    </>
  );
});
