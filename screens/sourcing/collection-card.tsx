import { Alert } from 'antd';
import type { SourcingStatus } from '../../contract/sourcing/offers.ts';
import { RunButton } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { Card, FailedNotice } from '../kit/page/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { STEP_LIMIT } from '../kit/time-limit.ts';
import type { Openings } from './open-by-itself.ts';
import { OpenMarketButton } from './open-market-button.tsx';
import { SettingsRow } from './settings-row.tsx';
import type { Collection } from './use-collection.ts';

const HELP = '不合条件的搜索结果会变灰；加价系数和图片用途只用于以后采集的商品。';

interface Props {
  collection: Collection;
  /** While there are no offers yet, the button stands in their place. */
  hasMarketButton: boolean;
}

/** The account with which offers are collected, and what is used for all of them. */
export function CollectionCard({ collection, hasMarketButton }: Props) {
  const { status, setTrouble } = collection;

  async function logOut(): Promise<void> {
    setTrouble('');
    try {
      await invokeInBackground('sourcing1688.logout', {}, STEP_LIMIT);
      await collection.read();
    } catch (failure) {
      setTrouble(userErrorText(failure));
    }
  }

  return (
    <Card
      title="商品采集"
      note={
        status && (
          <>
            <AccountTag {...status} />
            <Progress {...status} />
          </>
        )
      }
      actions={
        <>
          <RunButton type="text" size="small" uiRole="delete" icon={null} run={logOut}>
            退出1688账号
          </RunButton>
          {hasMarketButton && <OpenMarketButton collection={collection} />}
        </>
      }
    >
      <SettingsRow />
    </Card>
  );
}

/** What holds the collection up. It comes while the seller may be reaching for a row, so it stands below all of them. */
export function CollectionNotices({ collection, openings }: { collection: Collection; openings: Openings }) {
  const { trouble, setTrouble } = collection;
  return (
    <>
      {trouble && (
        <Alert
          className="alert-line notice-below"
          type="error"
          showIcon
          title={trouble}
          closable={{ onClose: () => setTrouble('') }}
        />
      )}
      {openings.failure && (
        <FailedNotice
          title="刚采集的商品还没有决定"
          reason={openings.failure}
          retry={openings.openAwaited}
          retryText="重新打开"
        />
      )}
    </>
  );
}

function AccountTag({ logged_in, needs_verification }: SourcingStatus) {
  if (needs_verification) return <StatusTag status="待验证" kind="warning" />;
  return logged_in ? (
    <StatusTag status="已登录" kind="success" />
  ) : (
    <StatusTag status="未登录" kind="warning" />
  );
}

function Progress(status: SourcingStatus) {
  return (
    <span role="status" className={isWaiting(status) ? 'sourcing-paused' : undefined}>
      {progressText(status)}
    </span>
  );
}

function progressText(status: SourcingStatus): string {
  const { is_collecting, batch_remaining, awaiting_record_id } = status;
  const rest = batch_remaining > 0 ? `还有 ${batch_remaining} 个商品。` : '';
  if (isWaiting(status)) return wayOn(status) + rest;
  if (is_collecting) return `正在读取商品… ${rest}`;
  if (awaiting_record_id || !rest) return HELP;
  return `已停止采集，${rest}要采集它们，请在1688窗口点“继续”。`;
}

/** Whether offers wait for the seller. A batch can also pause after its last one, and then there is nothing to go on with. */
function isWaiting({ batch_paused, batch_remaining }: SourcingStatus): boolean {
  return batch_paused && batch_remaining > 0;
}

/** What lets a paused batch go on. */
function wayOn({ logged_in, needs_verification }: SourcingStatus): string {
  if (needs_verification) return '请在1688窗口完成验证，再点“继续”。';
  return logged_in ? '请在1688窗口点“继续”。' : '请在1688窗口登录，再点“继续”。';
}
