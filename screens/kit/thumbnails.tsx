import { Popover } from 'antd';
import { useEffect, useState } from 'react';
import type { ThumbnailReply } from '../../contract/tasks.ts';
import { invokeBridge } from './bridge.ts';
import type { invokeCommand } from './command.ts';
import { localImageUrl } from './local-image.ts';
import './styles/thumbnails.css';

export interface ThumbnailRow {
  record_id?: string;
  /** Only products that are published with several links have one. */
  plan_id?: string;
  task_key?: string;
  items?: readonly { task_key?: string }[];
}

interface Scope {
  name: string;
  /** The products whose image was asked for. */
  asked: Set<string>;
  replies: ReadonlyMap<string, ThumbnailReply>;
}

/**
 * Fetches the first image of each row's product. While `scopeKey` stays the same, each is fetched once. The key begins
 * with the publish date; anything may follow.
 */
export function useTaskThumbnails<Row extends ThumbnailRow>(
  rows: readonly Row[],
  fallbackInvoke: typeof invokeCommand,
  scopeKey: string,
  enabled = true,
): (row: Row) => ThumbnailReply | undefined {
  const name = `${enabled}|${scopeKey}`;
  const [scope, setScope] = useState(() => emptyScope(name));
  if (scope.name !== name) setScope(emptyScope(name));

  const { asked } = scope;
  useEffect(() => {
    if (!enabled) return;
    const invoke = typeof window.listingApp?.invoke === 'function' ? invokeBridge : fallbackInvoke;
    for (const row of rows) {
      const key = rowKey(row);
      if (!row.record_id || asked.has(key)) continue;
      asked.add(key);
      const keep = (reply: ThumbnailReply) =>
        setScope(now =>
          now.asked === asked ? { ...now, replies: new Map(now.replies).set(key, reply) } : now,
        );
      invoke('tasks.thumbnail', {
        record_id: row.record_id,
        task_key: row.task_key ?? row.items?.[0]?.task_key ?? '',
        publish_date: scopeKey.slice(0, 10),
        ...(row.plan_id && { plan_id: row.plan_id }),
      }).then(
        reply => keep(reply ?? { state: 'failed' }),
        () => keep({ state: 'failed' }),
      );
    }
  }, [rows, fallbackInvoke, scopeKey, enabled, asked]);

  return row => scope.replies.get(rowKey(row));
}

function emptyScope(name: string): Scope {
  return { name, asked: new Set(), replies: new Map() };
}

function rowKey(row: ThumbnailRow): string {
  return row.plan_id ? `plan:${row.plan_id}` : `record:${row.record_id}`;
}

/** The first image of a product. It is shown large while the pointer rests on it. */
export function TaskThumbnail({ image }: { image?: ThumbnailReply }) {
  // Still being fetched.
  if (!image) return <span className="task-thumbnail-empty" />;
  const path = image.state === 'ready' ? image.path : undefined;
  return path ? <Thumbnail key={path} address={localImageUrl(path)} /> : <NoThumbnail />;
}

function Thumbnail({ address }: { address: string }) {
  const [broken, setBroken] = useState(false);
  if (broken) return <NoThumbnail />;
  return (
    <Popover
      mouseEnterDelay={0.3}
      content={<img className="task-thumbnail-large" src={address} alt="商品首图预览" />}
    >
      <img className="task-thumbnail" src={address} alt="商品首图" onError={() => setBroken(true)} />
    </Popover>
  );
}

function NoThumbnail() {
  return <span className="task-thumbnail-empty">暂无图</span>;
}
