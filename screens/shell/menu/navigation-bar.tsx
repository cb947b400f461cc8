import { PAGE_NAMES, type PageKey, PLAN_PAGES } from '../../../contract/pages.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { PAGE_DESCRIPTIONS } from '../page-descriptions.ts';
import { isPlanPage, NAV_ENTRIES } from './menu-entries.tsx';
import './navigation.css';

const MENU = NAV_ENTRIES.filter(entry => entry.key !== 'version');

interface NavigationBarProps {
  page: PageKey;
  /** The page that is still on show while this one is loading. */
  shownPage: PageKey;
  navigate: Navigate;
}

/**
 * The menu of the pages. When the product plan is open, a second row shows its sections. The menu has plain elements,
 * because antd's own menu takes as long to draw as the rest of the first page.
 */
export function NavigationBar({ page, shownPage, navigate }: NavigationBarProps) {
  const onPlan = isPlanPage(page);
  return (
    <nav className="top-navigation" aria-label="主导航">
      <div className="business-nav-brand">
        <i aria-hidden="true" />
        <span>工作台</span>
      </div>
      <ul className="nav-menu">
        {MENU.map(({ key, icon }) => {
          const isPlan = key === 'new-product';
          const current = isPlan ? onPlan : key === page;
          return (
            <li key={key} className={current ? 'nav-item nav-item-current' : 'nav-item'}>
              <button
                type="button"
                data-page={key}
                aria-current={current && 'page'}
                aria-expanded={isPlan ? onPlan : undefined}
                onClick={() => void navigate(isPlan && onPlan ? page : key)}
              >
                {icon}
                {PAGE_NAMES[key]}
              </button>
              <PageNote page={key} />
            </li>
          );
        })}
      </ul>
      {/* It comes and goes with the page, which would move otherwise. */}
      {isPlanPage(shownPage) && (
        <ul className="nav-menu plan-sections" aria-label="商品方案">
          {PLAN_PAGES.map(key => (
            <li key={key} className={key === page ? 'nav-item nav-item-current' : 'nav-item'}>
              <button
                type="button"
                data-page={key}
                aria-current={key === page && 'page'}
                onClick={() => void navigate(key)}
              >
                {PAGE_NAMES[key]}
              </button>
            </li>
          ))}
        </ul>
      )}
    </nav>
  );
}

/** Explains a page before the seller opens it. */
function PageNote({ page }: { page: PageKey }) {
  const description = PAGE_DESCRIPTIONS[page];
  return (
    <button
      type="button"
      className="page-note"
      aria-label={`${PAGE_NAMES[page]}说明`}
      aria-description={description}
    >
      ⓘ<span aria-hidden="true">{description}</span>
    </button>
  );
}
