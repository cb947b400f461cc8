import { PAGE_NAMES, type PageKey } from '../../contract/pages.ts';
import { EmptyState } from '../kit/page/index.ts';
import { NAV_ENTRIES } from './pages.tsx';

/** Shown instead of a page that isn't open yet. It explains the purpose of the page. */
export function UpcomingPage({ page, purpose }: { page: PageKey; purpose: string }) {
  const entry = NAV_ENTRIES.find(({ key }) => key === page);
  return (
    <section className="panel upcoming-page">
      <EmptyState icon={entry?.icon} title={`${PAGE_NAMES[page]}尚未开放`} text={purpose} />
    </section>
  );
}
