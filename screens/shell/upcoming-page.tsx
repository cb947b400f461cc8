import type { PageKey } from '../../contract/pages.ts';
import { EmptyState } from '../kit/page/index.ts';
import { NAV_ENTRIES } from './pages.tsx';

/** Stands in place of a page that isn't open yet, and says what it will be for. */
export function UpcomingPage({ page, purpose }: { page: PageKey; purpose: string }) {
  const entry = NAV_ENTRIES.find(({ key }) => key === page);
  return (
    <section className="panel upcoming-page">
      <EmptyState icon={entry?.icon} title={`${entry?.label}尚未开放`} text={purpose} />
    </section>
  );
}
