import { FolderOpenOutlined } from '@ant-design/icons';
import { memo, useCallback, useState } from 'react';
import { type Draft, MATERIAL_FOLDERS } from '../../../contract/listings/drafts.ts';
import { ActionButton, useFocusReturn } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { Card } from '../../kit/page/index.ts';
import { RegionErrorBoundary } from '../../kit/region-boundary.tsx';
import { NO_LIMIT } from '../../kit/time-limit.ts';
import type { DraftEditor } from '../draft-editor/index.ts';
import { isPublished } from '../draft-standing.ts';
import { BuilderImageTool, useImageUnderWay } from '../image-tool/index.ts';
import { pickFolder } from '../pick-images.ts';
import { BusyTitle } from './busy-title.tsx';
import { focusAfterAction } from './focus-after-action.ts';
import { type ChangeImages, ImagePreviews } from './previews.tsx';
import './image-materials.css';

interface Props {
  title?: string;
  item: Draft;
  editable: boolean;
  editor: Pick<DraftEditor, 'runBuilderAction' | 'acceptBuilderItem' | 'forgetLeftOut' | 'followStored'>;
  /** Leads to the field for the title, if the page has one. */
  giveTitle?(): void;
}

const TITLE = '1. 图片素材';

/** Brings images into a draft and sorts them. */
export const ImageMaterialsCard = memo((props: Props) => {
  const { title = TITLE, item, editable, editor, giveTitle } = props;
  const { runBuilderAction: act, acceptBuilderItem: accept, followStored: follow } = editor;
  // A draft in this state is locked only while an action runs.
  const busy = item.state === 'editing' && !editable;
  const focused = useFocusReturn(busy);

  const change: ChangeImages = useCallback(
    async task => {
      focused.current = focusAfterAction(document.activeElement);
      await act(async draft => {
        const changed = await task(draft);
        if (changed) accept(changed);
      });
    },
    [focused, act, accept],
  );

  const isUnderWay = useImageUnderWay(item.id, follow);
  /** The id of the draft for which the tool is open. */
  const [toolOf, openToolOf] = useState('');
  const hasTool = toolOf === item.id;
  // After a new start, an image may still be on its way. The tool then stays until the seller closes it.
  if (isUnderWay && !hasTool) openToolOf(item.id);

  const previews = (
    <ImagePreviews key={item.id} item={item} editable={editable} busy={busy} change={change} />
  );
  if (isPublished(item))
    return (
      <Card id="builder-edit-materials" title={title}>
        {previews}
      </Card>
    );

  const folders = item.folder_batches ?? [];
  return (
    <Card
      id="builder-edit-materials"
      className="image-materials"
      aria-busy={busy}
      title={<BusyTitle text={title} busy={busy} />}
      note={
        item.assets.length > 0 ? '首图是第一张主图' : '文件夹里的“主图”、“详情图”、“SKU”、“资质”会自动归类'
      }
      actions={
        <>
          <ActionButton
            type="text"
            size="small"
            aria-expanded={hasTool}
            onClick={() => openToolOf(hasTool && !isUnderWay ? '' : item.id)}
          >
            AI制作一张图片
          </ActionButton>
          <ActionButton
            size="small"
            // The first thing to do. Later, it would replace all images.
            uiRole={item.assets.length > 0 ? 'normal' : 'functional'}
            icon={<FolderOpenOutlined />}
            title={item.assets.length > 0 ? '重新选择会替换现有的全部图片' : undefined}
            disabled={!editable}
            onClick={() => {
              focused.current = focusAfterAction(document.activeElement);
              void pickFolder(editor);
            }}
          >
            选择商品文件夹
          </ActionButton>
        </>
      }
    >
      {folders.length > 0 && (
        <div className="controls">
          <ActionButton
            uiRole="functional"
            disabled={!editable}
            onClick={() =>
              void change(({ id, revision }) =>
                invokeInBackground('builder.folder_batch', { id, revision }, NO_LIMIT),
              )
            }
          >
            导入其余文件夹
          </ActionButton>
          <span>{folders.map(({ folder, count }) => `${folderName(folder)}（${count} 张）`).join('、')}</span>
        </div>
      )}
      {previews}
      {hasTool && (
        <RegionErrorBoundary region="TaskBuilder.ImageTool" resetKey={item.id}>
          <BuilderImageTool
            item={item}
            editable={editable}
            act={act}
            change={change}
            follow={follow}
            giveTitle={giveTitle}
          />
        </RegionErrorBoundary>
      )}
    </Card>
  );
});

/** A folder “主图” only waits when it belongs to another one, such as “红色/主图”. */
function folderName(path: string): string {
  const names = path.split(/[\\/]/).filter(Boolean);
  return names.slice((names.at(-1) ?? '') in MATERIAL_FOLDERS ? -2 : -1).join('/');
}
