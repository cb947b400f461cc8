import { Button, Select, Tag } from 'antd';
import type { AssetCategory, DraftAsset } from '../../../contract/drafts.ts';
import { builderImageCategories } from '../../../contract/readiness/index.ts';
import { invokeCommand } from '../../kit/command.ts';
import { BuilderAssetThumb } from '../asset-thumb.tsx';
import type { ImageActions } from './previews.tsx';

interface Props extends ImageActions {
  /** The id of the draft. */
  draft: string;
  asset: DraftAsset;
  editable: boolean;
  /** Of an image that has a place in an order. */
  neighbours?: { before?: DraftAsset; after?: DraftAsset };
  move: (onto: DraftAsset) => void;
}

const CATEGORIES = [...builderImageCategories];

/** One image with all that can be done with it. */
export function ImageControls({ draft, asset, editable, neighbours, move, change, pick }: Props) {
  const classify = (category: AssetCategory) =>
    change(({ id }) => invokeCommand('builder.classify', { id, asset_id: asset.id, category }));
  const button = (label: string, usable: boolean, onClick: () => void) => (
    <Button size="small" autoInsertSpace={false} disabled={!editable || !usable} onClick={onClick}>
      {label}
    </Button>
  );
  const moveButton = (label: string, onto?: DraftAsset) =>
    button(label, Boolean(onto), () => onto && move(onto));
  return (
    <>
      {neighbours && !neighbours.before && <Tag color="red">首图</Tag>}
      <BuilderAssetThumb id={draft} asset={asset} />
      <span className="image-name" title={asset.name}>
        {asset.name}
      </span>
      <Select
        size="small"
        aria-label={`图片用途-${asset.name}`}
        options={CATEGORIES}
        value={asset.category}
        disabled={!editable}
        onChange={classify}
      />
      <div className="image-buttons">
        {neighbours && moveButton('前移', neighbours.before)}
        {neighbours && moveButton('后移', neighbours.after)}
        {button('替换', true, () => pick({ replace_id: asset.id }))}
        {button('停用', asset.category !== 'unused', () => classify('unused'))}
      </div>
    </>
  );
}
