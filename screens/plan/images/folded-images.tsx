import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { Card } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import type { ImageProgress } from '../image-progress.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { openSet } from './oneclick/open-sets.ts';

interface Props {
  product: OpenProduct;
  title: string;
  note?: string;
  /** Of ordered images. They are made all the same. */
  progress?: ImageProgress;
  /** While they are. */
  pause?(): Promise<unknown>;
}

/** All other images of the listing in one line, while the one-click images are open. */
export function FoldedImages({ product, title, note, progress, pause }: Props) {
  return (
    <Card
      data-next-place="oneclick"
      className="foldable"
      title={title}
      note={
        <>
          {progress && <StatusTag kind={progress.tone}>{progress.tag}</StatusTag>}
          {progress?.short ?? note}
        </>
      }
      actions={
        <>
          {pause && (
            <RunButton size="small" icon={null} run={pause}>
              暂停
            </RunButton>
          )}
          <ActionButton type="text" icon={null} onClick={() => openSet(product).open('planned')}>
            展开
          </ActionButton>
        </>
      }
    />
  );
}
