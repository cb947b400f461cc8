/*
 * Shows the seller where the data of one product disagree, in a warning dialog that changes
 * nothing itself. Each conflict is drawn inside its own error boundary, and its fields pass
 * through `formatConflictValue`, whose empty results leave no row.
 */
import type { SharedDataConflict } from '../../../contract/events.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { RegionErrorBoundary } from '../../kit/region-boundary.tsx';
import { dialogsReady } from '../antd-settings.tsx';
import './conflicts.css';

const ATTACHMENTS = '附件';

/** Fields that only say where a value is stored. */
const BOOKKEEPING = ['record_id', 'table_id', 'revision', 'updated_at'];

export async function openConflictDialog(conflicts: SharedDataConflict[] | undefined): Promise<void> {
  // A dialog opened before this would lack the language and palette that `AntdSettings` provides.
  await dialogsReady;
  ActionModal.warning({
    title: '同一商品的资料不一致',
    width: 760,
    content: <SharedDataConflictList conflicts={conflicts} />,
  });
}

export function SharedDataConflictList({ conflicts = [] }: { conflicts?: SharedDataConflict[] }) {
  return (
    <div className="conflict-list">
      <p>同一项资料在几个地方不一样，软件没有替你选择。请核对后，在原处改成一致。</p>
      {conflicts.map(conflict => (
        <RegionErrorBoundary
          key={`${conflict.kind}|${conflict.subject}|${conflict.places}`}
          region="资料冲突"
        >
          <Conflict conflict={conflict} />
        </RegionErrorBoundary>
      ))}
    </div>
  );
}

function Conflict({ conflict }: { conflict: SharedDataConflict }) {
  // `owners[index]` belongs to `values[index]`, so the two lists must keep the same order. A value
  // without owners is headed by its number, the first one as `内容 1`. The defaults replace only
  // what is undefined.
  const { places = [], kind, subject, reason, values = [], owners = [] } = conflict;
  return (
    <section>
      <strong>{`${places.join('、')} · ${kind === 'attributes' ? '商品属性' : '商品资质'}：${subject}`}</strong>
      <p>{reason}</p>
      {values.map((value, index) => (
        <div className="conflict-value" key={index}>
          <strong>{owners[index]?.join('、') || `内容 ${index + 1}`}</strong>
          {Object.entries(value)
            .filter(([key]) => !BOOKKEEPING.includes(key))
            .map(([key, field]) => [key, formatConflictValue(key, field)])
            .filter(([, text]) => text)
            .map(([key, text]) => (
              <p key={key}>{`${key}：${text}`}</p>
            ))}
        </div>
      ))}
      {kind === 'qualifications' && <p>资质关系到能否上架，请以原件为准。</p>}
    </section>
  );
}

export function formatConflictValue(key: string, value: unknown): string {
  if (key === ATTACHMENTS) {
    const files = (value ?? []) as { name?: string }[];
    return files.map((file, index) => file.name || `附件 ${index + 1}`).join('、');
  }
  if (typeof value === 'boolean') return value ? '是' : '否';
  // Must come before the check for objects, since `typeof` calls an array an object too and the
  // list would be shown as JSON.
  if (Array.isArray(value)) return value.map(entryText).filter(Boolean).join('、');
  // Takes `null` as well, which reads as `null` and keeps its row, while an undefined value
  // becomes empty and loses it.
  if (typeof value === 'object') return JSON.stringify(value);
  return String(value ?? '');
}

function entryText(entry: unknown): string {
  if (typeof entry !== 'object' || entry === null) return String(entry ?? '');
  const { text, name } = entry as { text?: unknown; name?: unknown };
  // An entry with neither `text` nor `name` becomes empty, and the caller leaves it out of the
  // list.
  return String(text || name || '');
}
