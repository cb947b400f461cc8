/*
 * Combines the stored connection, the answer about sample stores and the result of reading the
 * tables into one line of state. Whether the form is open is kept in connectionForm, outside the
 * component, and a missing connection opens it without a click. A save raises the counter that is
 * part of the name of the read, then closes the form. Opening and closing also move the keyboard
 * focus, so their order matters.
 */
import { ReadOutlined } from '@ant-design/icons';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { Settings } from '../../../contract/settings.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { cachedCommandResult, cachedInvoke } from '../../kit/cache.ts';
import { connectionForm } from '../../kit/connection-form.ts';
import { openFeishuManual } from '../../kit/feishu-manual.ts';
import { Card, FailedNotice } from '../../kit/page/index.ts';
import { useSampleStores } from '../../kit/sample-stores.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { tellFailure } from '../../kit/tell-failure.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import { FeishuConnectionForm } from './feishu-connection-form.tsx';

interface Props {
  /** The tables were not read, because there is no connection. */
  unconnected: boolean;
  /**
   * Decides between "connected" and merely "saved" for a complete connection.
   */
  tablesRead: boolean;
}

/** The connection to the seller's Feishu tables in one line. The form is below it when the seller needs it. */
export function FeishuConnectionCard({ unconnected, tablesRead }: Props) {
  // After the first save, the name below changes from "connection after 0 saves" to "connection
  // after 1 saves", so the card asks for the connection again.
  const [saves, setSaves] = useState(0);
  const { content, failure, reading, read } = useAnswer(
    `connection after ${saves} saves`,
    async (): Promise<Partial<Settings>> => (await cachedInvoke('settings.get')) ?? {},
  );
  // A sidecar without a connection may answer null.
  const stored = content ?? cachedCommandResult('settings.get') ?? undefined;
  const samples = useSampleStores();
  const { open } = useSyncExternalStore(connectionForm.subscribe, connectionForm.state);

  // A refusal is enough by itself. Otherwise both answers must be there: while samples or stored
  // is undefined, the form must not open on a guess.
  const missing = unconnected || (samples === false && stored !== undefined && !isComplete(stored));
  // A failed read doesn't count as unread while an earlier answer is still in the cache.
  const unread = failure !== undefined && !stored;
  // Runs only when missing changes, so a seller who cancels the form doesn't get it back on the
  // next render.
  useEffect(() => {
    if (missing) connectionForm.change({ open: true });
  }, [missing]);
  useEffect(() => {
    if (failure) tellFailure(failure);
  }, [failure]);

  const change = useRef<HTMLButtonElement>(null);
  const form = useRef<HTMLDivElement>(null);
  function openForm() {
    // The form must be in the document before its first input can take the focus, and a normal
    // update would come too late for the next line.
    flushSync(() => connectionForm.change({ open: true }));
    form.current?.querySelector('input')?.focus();
  }
  function closeForm() {
    // It is about to disappear, with the button that has the focus.
    if (form.current?.contains(document.activeElement) || document.activeElement === document.body)
      change.current?.focus({ preventScroll: true });
    connectionForm.change({ open: false });
  }

  return (
    <Card
      className="connection-card"
      title="飞书连接"
      note={
        <ConnectionState
          stored={stored}
          samples={samples}
          missing={missing}
          tablesRead={tablesRead}
          unread={unread}
        />
      }
      actions={
        <>
          <ActionButton size="small" icon={<ReadOutlined />} onClick={() => openFeishuManual()}>
            查看飞书配置说明
          </ActionButton>
          <ActionButton
            ref={change}
            className="connection-change"
            size="small"
            aria-expanded={open}
            onClick={openForm}
          >
            {stored && !stored.feishu_app_id ? '填写连接' : '修改'}
          </ActionButton>
        </>
      }
    >
      {failure !== undefined && (
        <FailedNotice inForm title="没能读到已保存的连接" reason={failure} retry={read} reading={reading} />
      )}
      {open && (
        <div ref={form} className="connection-form">
          <FeishuConnectionForm
            stored={stored}
            unread={unread}
            saved={() => {
              setSaves(count => count + 1);
              closeForm();
            }}
            cancel={closeForm}
          />
        </div>
      )}
    </Card>
  );
}

interface ConnectionStateProps {
  stored?: Partial<Settings>;
  /**
   * Undefined until it is known whether the stores are samples.
   */
  samples?: boolean;
  /** Stores and tasks can't be read before the seller has filled in the connection. */
  missing: boolean;
  /** The stored connection could not be read. */
  unread: boolean;
  tablesRead: boolean;
}

/**
 * The order of the checks matters. A missing connection comes before samples, and a failed read
 * comes before the waiting text, which would otherwise stay on the screen next to the failure
 * notice.
 */
function ConnectionState({ stored, samples, missing, unread, tablesRead }: ConnectionStateProps) {
  if (missing)
    return (
      <>
        <StatusTag kind="warning" status="未连接" />
        填写连接后，才能读取店铺和任务
      </>
    );
  if (unread) return null;
  if (!stored || samples === undefined) return <span className="appears-late">正在读取…</span>;
  if (samples)
    return (
      <>
        <StatusTag kind="warning" status="示例" />
        {isComplete(stored)
          ? '连接已保存，示例店铺不读取飞书表格'
          : '现在是示例店铺，装上连接真实店铺的程序后再填写'}
      </>
    );
  // An empty name falls back to the link as well.
  const account = stored.feishu_name || stored.feishu_base_url;
  return (
    <>
      <StatusTag kind={tablesRead ? 'success' : 'neutral'} status={tablesRead ? '已连接' : '已保存'} />
      <span className="connection-account" title={account}>
        {account}
      </span>
    </>
  );
}

/**
 * Only an explicit false means that the secret is missing. An App ID and a link without has_secret
 * are complete; with has_secret false they are not.
 */
function isComplete({ feishu_app_id, feishu_base_url, has_secret }: Partial<Settings>): boolean {
  return Boolean(feishu_app_id && feishu_base_url) && has_secret !== false;
}
