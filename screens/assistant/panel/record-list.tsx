import { Children, type ReactNode, useEffect, useRef } from 'react';
import { focusPart } from '../../kit/actions/index.ts';
import { EmptyState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { DeleteButton } from './delete-button.tsx';

interface ListProps {
  /** What stands here when there are no rows. */
  empty: { title: string; text: string };
  /** The rows. */
  children: ReactNode;
}

export function RecordList({ empty, children }: ListProps) {
  const list = useRef<HTMLElement>(null);
  const rows = useRef<HTMLElement[]>([]);
  // The button with the focus goes with its row. The seller goes on in the next one.
  useEffect(() => {
    const gone = rows.current.findIndex(row => !row.isConnected);
    rows.current = [...(list.current?.querySelectorAll('li') ?? [])];
    if (gone < 0 || !document.activeElement?.contains(list.current)) return;
    focusPart(rows.current[gone] ?? rows.current.at(-1) ?? list.current);
  });
  return (
    <section ref={list} className="record-list">
      {Children.toArray(children).length > 0 ? (
        <ul className="steady-buttons">{children}</ul>
      ) : (
        <EmptyState {...empty} />
      )}
    </section>
  );
}

interface RowProps {
  name: string;
  /** How far it is, in words. */
  state?: string;
  /** It is what the seller looks at. */
  isOpen?: boolean;
  /** Without it, the row has nothing to open. */
  open?(): void;
  /** Why it can't be opened now. */
  closedReason?: string;
  /** Something is being deleted. */
  busy: boolean;
  remove(): Promise<void>;
}

export function RecordRow({ name, state, isOpen, open, closedReason, busy, remove }: RowProps) {
  const content = (
    <>
      <span>{name || '未命名'}</span>
      {state && (
        <>
          {' · '}
          <StatusTag status={state} />
        </>
      )}
    </>
  );
  return (
    <li data-open={isOpen || undefined}>
      {open ? (
        <button
          type="button"
          aria-current={isOpen || undefined}
          disabled={Boolean(closedReason)}
          title={closedReason}
          onClick={open}
        >
          {content}
        </button>
      ) : (
        <div>{content}</div>
      )}
      <DeleteButton busy={busy} run={remove} aria-label={`删除 ${name}`}>
        删除
      </DeleteButton>
    </li>
  );
}
