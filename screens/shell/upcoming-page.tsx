import type { PageKey } from '../../contract/pages.ts';
import { NAV_ENTRIES } from './pages.tsx';

/** Holds the place of a page that isn't open yet, and says what it will be for. */
export function UpcomingPage({ page, purpose }: { page: PageKey; purpose: string }) {
  const entry = NAV_ENTRIES.find(({ key }) => key === page);
  return (
    <section className="panel upcoming-page">
      <span className="upcoming-icon" aria-hidden="true">
        {entry?.icon}
      </span>
      <h3>{entry?.label}尚未开放</h3>
      <p>{purpose}</p>
    </section>
  );
}
