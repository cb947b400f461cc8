/*
 * Shows the open draft's files as a grid, with an enlarged view for those that have a thumbnail
 * and a button that attaches more. The files and the draft's id come from the open brief, while
 * the enlarged picture is local state shared by the grid and the large view.
 */
import { PlusOutlined } from '@ant-design/icons';
import { useState } from 'react';
import type { LocalMaterial } from '../../contract/images/image-prompt-form.ts';
import { RunButton } from '../kit/actions/index.ts';
import { LargePhotos } from '../kit/large-photos.tsx';
import { PhotoThumb } from '../plan/photos/photo-thumb.tsx';
import { useOpenBrief, useOpenBriefPart } from './open-brief-context.ts';

/**
 * One array for all renders, so the selector returns the same reference while there is no draft.
 */
const NONE: LocalMaterial[] = [];

/** The files of the seller's own draft. */
export function DraftMaterials() {
  const { attach } = useOpenBrief();
  // The draft's id, needed for the paths below. Inside the grid, the same name means a file's id.
  const id = useOpenBriefPart(state => state.draft?.id);
  const files = useOpenBriefPart(state => state.draft?.preparation.attachments ?? NONE);
  // Holds a file's id, which is also the key of its large photo. Null when none is enlarged.
  const [enlarged, setEnlarged] = useState<string | null>(null);
  const pictures = files.filter(({ thumbnail }) => thumbnail);
  return (
    <>
      {files.length > 0 && (
        <ul className="photo-grid">
          {files.map(({ id, name, thumbnail }, index) => (
            <li key={id} className="photo-tile">
              {thumbnail ? (
                <PhotoThumb
                  position={index + 1}
                  name={name}
                  preview={thumbnail}
                  enlarge={() => setEnlarged(id)}
                />
              ) : (
                <span className="photo-thumb image-brief-file">资料</span>
              )}
              <small title={name}>{name}</small>
            </li>
          ))}
        </ul>
      )}
      <LargePhotos
        photos={pictures.map(({ id: key, file }) => ({
          key,
          path: `runtime/image-prompt-local/${id}/materials/${file}`,
        }))}
        shown={enlarged}
        show={setEnlarged}
      />
      <div className="controls">
        <RunButton icon={<PlusOutlined />} run={attach}>
          添加照片与资料
        </RunButton>
        <span className="hint">第一张照片最好是商品正面。所有文件都会一起交出去。</span>
      </div>
    </>
  );
}
