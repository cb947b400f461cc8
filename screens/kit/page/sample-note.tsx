import { type ReactNode, useState } from 'react';
import { useSampleStores } from '../sample-stores.ts';
import { StatusTag } from '../tones.tsx';

/** Beside the stores in which a product will be published, or has been, while they are only examples. */
export function SampleTag() {
  return useSampleStores() && <StatusTag kind="warning" status="示例店铺" />;
}

/** What the seller pays when a language model works. The program with the sample stores has none. */
export function ModelPrice() {
  return useSampleStores() ? '现在不收费' : '使用收费模型时，按用量计费';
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
