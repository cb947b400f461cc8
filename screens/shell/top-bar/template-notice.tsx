/*
 * Warns that the tables don't match the template, and leads to the settings page. The warning is
 * drawn through a portal into the element that PageHeading provides.
 */
import { ArrowRightOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { createPortal } from 'react-dom';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { NOTICE_PLACE } from './page-heading.tsx';

const NEEDS_UPGRADE = '飞书数据表与当前版本的模板不一致，请到设置页查看并升级。';

/** Stands in the top bar, so that no page moves when the tables have been checked. */
export function TemplateNotice({ navigate }: { navigate: Navigate }) {
  // Looked up at each render. If the heading isn't in the document yet, nothing is shown until
  // this component renders again.
  const place = document.getElementById(NOTICE_PLACE);
  if (!place) return null;
  return createPortal(
    <Alert
      className="template-notice"
      type="warning"
      showIcon
      title={<span title={NEEDS_UPGRADE}>{NEEDS_UPGRADE}</span>}
      action={
        <ActionButton
          uiRole="functional"
          size="small"
          icon={<ArrowRightOutlined />}
          onClick={() => void navigate('settings')}
        >
          去升级
        </ActionButton>
      }
    />,
    place,
  );
}
