import { EmptyState } from '../../../kit/page/index.ts';
import type { Editor } from '../editor.ts';
import { ImageRecipes } from '../image-recipes/index.tsx';
import { ImageList } from './image-list.tsx';
import { PhotoReadings } from './photo-readings.tsx';

/** The images that are planned, and those among them that are drawn here from a photo. */
export function ImagesPart({ editor }: { editor: Editor }) {
  const { plan } = editor.facts;
  if (!plan) return <EmptyState title="还没有图片规划" text="生成方案后，这里会列出每张图片。" />;
  return (
    <>
      <ImageList editor={editor} images={plan.images ?? []} />
      <ImageRecipes product={editor.product} />
      <PhotoReadings editor={editor} />
    </>
  );
}
