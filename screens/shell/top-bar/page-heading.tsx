import { PAGE_NAMES, type PageKey } from '../../../contract/pages.ts';
import { PAGE_DESCRIPTIONS } from '../page-descriptions.ts';

/** The id of the place that a notice can take. While one is there, the description is hidden. */
export const NOTICE_PLACE = 'page-notice';

/** Says which page is open, and what it is for. */
export function PageHeading({ page }: { page: PageKey }) {
  return (
    <div className="page-heading">
      {/* The cards of a page have headings of the second level. */}
      <h4 aria-level={1}>{PAGE_NAMES[page]}</h4>
      <div id={NOTICE_PLACE} className="page-notice" />
      <p>{PAGE_DESCRIPTIONS[page]}</p>
    </div>
  );
}
