import type { ImageSlot } from '../../../../contract/image-suite.ts';
import { linesOf } from '../../../../contract/image-texts.ts';
import type { PlannedJob } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import type { SectionProps } from '../../sections/section.ts';
import { editedDraft } from '../edited-draft.ts';
import { ImageDrawer } from '../image-drawer.tsx';
import { Wall, type WallFrame } from '../wall.tsx';

interface Props extends SectionProps {
  job: PlannedJob;
  /** The id of the image that is open in the drawer. */
  chosen?: string;
  choose(id?: string): void;
}

/** The images of a listing while the seller plans them: what each says and shows, and what it still needs. */
export function PlannedSuite({ product, chosen, choose }: Props) {
  const draft = editedDraft(useProduct(product));
  if (!draft) return null;
  const frames = draft.images.map(frameOf);
  return (
    <>
      <Wall frames={frames} countOf={own => `${own.length} 张`} chosen={chosen} choose={choose} />
      <ImageDrawer frames={frames} chosen={chosen} choose={choose} tag="未制作">
        {frames.find(({ id }) => id === chosen)?.words.join('\n')}
      </ImageDrawer>
    </>
  );
}

function frameOf({ id, kind, role_label = '', copy }: ImageSlot): WallFrame {
  return { id, kind, name: role_label, words: linesOf(copy) };
}
