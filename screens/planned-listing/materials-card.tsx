/*
 * Shows the listing's images either as the full card for editing or as one line of counts with two
 * actions. The parent owns `isOpen`, so unfolding means calling `open` and getting rendered again
 * with the full card. Choosing a folder works from the summary too, through the same editor.
 */
import { flushSync } from 'react-dom';
import type { Draft } from '../../contract/listings/drafts.ts';
import type { DraftEditor } from '../builder/draft-editor/index.ts';
import { ImageMaterialsCard } from '../builder/image-materials/index.ts';
import { pickFolder } from '../builder/pick-images.ts';
import { ActionButton, focusPart } from '../kit/actions/index.ts';
import { Card } from '../kit/page/index.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { areAllPhotos } from './images-step.ts';

interface Props {
  job: PlannedJob;
  draft: Draft;
  editable: boolean;
  editor: DraftEditor;
  isOpen: boolean;
  open(): void;
}

const TITLE = '图片素材';

/** The images that the listing has. As long as none is missing, they are summed up in a line. */
export function MaterialsCard({ job, draft, editable, editor, isOpen, open }: Props) {
  if (isOpen) return <ImageMaterialsCard title={TITLE} item={draft} editable={editable} editor={editor} />;
  // Other categories, such as 'unused', don't show up in the note. Two main images and one SKU
  // image give "主图 2 张 · 详情图 0 张 · SKU图 1 张".
  const count = (category: string) => draft.assets.filter(asset => asset.category === category).length;
  const counts = `主图 ${count('main')} 张 · 详情图 ${count('detail')} 张 · SKU图 ${count('sku')} 张`;
  return (
    <Card
      id="builder-edit-materials"
      title={TITLE}
      note={areAllPhotos(job, draft) ? `${counts}，都来自商品照片` : counts}
      actions={
        <>
          <ActionButton
            size="small"
            icon={null}
            title="重新选择会替换现有的全部图片"
            disabled={!editable}
            onClick={() => void pickFolder(editor)}
          >
            选择商品文件夹
          </ActionButton>
          <ActionButton
            size="small"
            type="text"
            icon={null}
            onClick={() => {
              // The parent has to render before the next line looks for the element. Otherwise the
              // lookup would still meet the summary, which is about to be replaced, and the focus
              // would be lost with it.
              flushSync(open);
              focusPart(document.getElementById('builder-edit-materials'));
            }}
          >
            展开
          </ActionButton>
        </>
      }
    />
  );
}
