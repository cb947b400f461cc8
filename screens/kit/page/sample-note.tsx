import { type ReactNode, useState } from 'react';
import { modelPrice } from '../../../contract/model-price.ts';
import { useSampleStores } from '../sample-stores.ts';
import { StatusTag } from '../state-colors.tsx';

/** Beside the stores in which a product will be published, or has been, while they are only examples. */
export function SampleTag() {
  return useSampleStores() && <StatusTag kind="warning" status="示例店铺" />;
}

/** What the seller pays when a language model works. */
export function ModelPrice() {
  return useModelPrice();
}

/** The same for a text that stands in no place of its own. */
export function useModelPrice(): string {
  return modelPrice(useSampleStores());
}

/**
 * A line that is there only while the stores are examples. It says what the seller could take for real. Whether it has a
 * place is settled when the page is drawn, so that nothing moves when the sidecar answers later.
 */
export function SampleNote({ children }: { children: ReactNode }) {
  const samples = useSampleStores();
  const [hasPlace] = useState(samples !== false);
  if (!hasPlace) return null;
  return (
    <p className="sample-note">
      {samples && (
        <>
          <StatusTag kind="warning" status="示例" />
          {children}
        </>
      )}
    </p>
  );
}
