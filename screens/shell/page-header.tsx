/*
 * Draws the top of a page from its key alone: the name and description, both looked up in
 * `pages.tsx`, and then a banner that is the same for all pages.
 */
import type { PageKey } from '../../contract/pages.ts';
import { PAGE_DESCRIPTIONS, pageLabel } from './pages.tsx';

export function PageHeader({ page }: { page: PageKey }) {
  return (
    <header className="page-header">
      <div className="page-heading">
        <h4>{pageLabel(page)}</h4>
        <p>{PAGE_DESCRIPTIONS[page]}</p>
      </div>
      <div className="page-banner">
        <i aria-hidden="true" />
        <i aria-hidden="true" />
        <i aria-hidden="true" />
        <i aria-hidden="true" />
        <b>高效 · 稳定 · 智能</b>
        <small>每一步都有据可查</small>
        <span className="page-banner-wave" aria-hidden="true" />
      </div>
    </header>
  );
}
