/*
 * Gathers what the parts of the plan editor share: the product's state, the facts derived from it,
 * the image channels and the place that is open. While the editor is open it polls the product and
 * reads the channels. The result stays undefined until there is a job to derive facts from.
 */
import { useEffect, useMemo, useState } from 'react';
import { invokeInBackground } from '../../kit/command.ts';
import { type ImageProfile, usableImageProfiles } from '../../kit/image-profiles.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { startPolling } from '../../kit/polling.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import type { Editor, EditorPart } from './editor.ts';
import { planFacts } from './plan-facts.ts';

const POLL_MS = 5000;

interface Opened {
  product: OpenProduct;
  open: boolean;
  close(): void;
  navigate: Navigate;
}

/** What the parts of the editor share. Undefined until the product was read. */
export function useEditor({ product, open, close, navigate }: Opened): Editor | undefined {
  const state = useProduct(product);
  const [place, go] = useState<{ part: EditorPart; field?: string }>({ part: 'check' });
  // A closed editor passes null in place of the product's id.
  const { content, failure } = useAnswer(open ? product.id : null, readChannels);
  // As long as images can't be made, there are no channels.
  const channels = content ?? (failure ? NONE : undefined);

  useEffect(
    () => (open ? startPolling({ everyMs: () => POLL_MS, read: product.read }) : undefined),
    [open, product],
  );
  // Runs after the new part has rendered, so its field exists by then. Each call of `open` sets a
  // new object, so asking for the same field twice focuses it again.
  useEffect(() => {
    if (place.field) document.getElementById(place.field)?.focus();
  }, [place]);

  const { job, unsaved } = state;
  const facts = useMemo(
    () => job && planFacts({ job, unsaved }, Boolean(channels?.length)),
    [job, unsaved, channels],
  );
  if (!job || !facts) return undefined;
  return {
    ...{ product, job, state, facts, channels, part: place.part },
    editable: state.editable && !facts.isAdopted,
    open: (part, field) => go({ part, field }),
    // Closes the editor only when the navigation went through; a refused one leaves it open.
    async navigate(...to) {
      const isOpened = await navigate(...to);
      if (isOpened) close();
      return isOpened;
    },
  };
}

/**
 * One shared array, because a new one on each render would make `useMemo` derive the facts again.
 */
const NONE: ImageProfile[] = [];

/** The channels that the seller can choose for new images. */
async function readChannels(): Promise<ImageProfile[]> {
  const profiles = await invokeInBackground('sop.image_profiles', {}, READ_LIMIT);
  // A profile without an `enabled` value counts as enabled.
  return usableImageProfiles(profiles as ImageProfile[]).filter(({ enabled }) => enabled !== false);
}
