/*
 * Lays out the header from its props and keeps no state of its own. The page goes to the heading,
 * the version to both the brand and the update button, and the status to the pill. The update
 * button gets a callback that opens the version page.
 */
import { APP_TITLE, type AppInfo } from '../../../contract/app.ts';
import type { PageKey } from '../../../contract/pages.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { RobotIcon } from '../robot-icon.tsx';
import type { Status } from '../running-step.ts';
import { PageHeading } from './page-heading.tsx';
import { UpdateButton } from './update-button.tsx';
import './top-bar.css';

interface TopBarProps {
  page: PageKey;
  appInfo: AppInfo;
  status: Status;
  navigate: Navigate;
}

/** Shows which program this is, which page is open, and what the program is doing. */
export function TopBar({ page, appInfo, status, navigate }: TopBarProps) {
  return (
    <header className="top-bar">
      <div className="brand">
        <RobotIcon />
        <strong className="brand-title">
          {`${APP_TITLE} `}
          <em>V{appInfo.version}</em>
        </strong>
      </div>
      <PageHeading page={page} />
      <span className="top-bar-motto">高效 · 稳定 · 智能</span>
      <StatusPill status={status} />
      <UpdateButton version={appInfo.version} open={() => void navigate('version')} />
    </header>
  );
}

/**
 * Both tags take their look from the stage. The first passes no text of its own, the second shows
 * the message. The message is also the title, so it can be read on hover if the line is too narrow
 * for it.
 */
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
