import { type ReactNode, useState } from 'react';
import { useSampleStores } from '../sample-stores.ts';
import { StatusTag } from '../tones.tsx';

/**
 * A line that is there only while the stores are examples. It says what the seller could take for real. When the sidecar
 * answers after the page was drawn, the line has its place already, so that nothing moves.
 */
export function SampleNote({ children }: { children: ReactNode }) {
  const samples = useSampleStores();
  const [awaited] = useState(samples === undefined);
  if (!samples && !awaited) return null;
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
