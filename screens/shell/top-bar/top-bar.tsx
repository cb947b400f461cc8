import { APP_TITLE, type AppInfo } from '../../../contract/app.ts';
import type { PageKey } from '../../../contract/pages.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { pageLabel } from '../pages.tsx';
import { RobotIcon } from '../robot-icon.tsx';
import type { Status } from '../running-step.ts';
import { UpdateButton } from './update-button.tsx';
import './top-bar.css';

interface TopBarProps {
  page: PageKey;
  appInfo: AppInfo;
  status: Status;
  navigate: Navigate;
}

/** Shows which page is open, which program this is, and what it is doing. */
export function TopBar({ page, appInfo, status, navigate }: TopBarProps) {
  return (
    <header className="top-bar">
      <span className="top-bar-page">{pageLabel(page)}</span>
      <Route />
      <div className="brand">
        <RobotIcon />
        <strong className="brand-title">
          {`${APP_TITLE} `}
          <em>V{appInfo.version}</em>
        </strong>
        <small>多店上架工作台</small>
      </div>
      <span className="top-bar-motto">一处备货，多店上架</span>
      <StatusPill status={status} />
      <span className="top-bar-version">V{appInfo.version}</span>
      <UpdateButton version={appInfo.version} open={() => void navigate('version')} />
    </header>
  );
}

function StatusPill({ status: { stage, message } }: { status: Status }) {
  return (
    <div className="status-pill">
      <span className="status-pill-label">
        <i aria-hidden="true" />
        状态
      </span>
      <StatusTag status={stage} />
      <StatusTag status={stage} className="status-pill-message" title={message}>
        {message}
      </StatusTag>
    </div>
  );
}

/** A decoration: a line with three stops */
function Route() {
  return (
    <svg className="top-bar-route" viewBox="0 0 44 12" width="44" height="12" aria-hidden="true">
      <path d="M4 6h36" stroke="currentColor" strokeDasharray="2 3" />
      <circle cx="4" cy="6" r="3" fill="currentColor" />
      <circle cx="22" cy="6" r="2" fill="currentColor" />
      <circle cx="40" cy="6" r="3" fill="currentColor" />
    </svg>
  );
}
