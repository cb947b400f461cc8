/*
 * Offers the rounds that were made before. The latest can be opened or lend its number of links to
 * the new one, while older ones are folded away and can be copied. All actions go through the
 * dialog's choice object, and its running state locks every button here, so that no second action
 * begins meanwhile.
 */
import { ActionButton } from '../../kit/actions/index.ts';
import { shortTime } from '../../kit/short-time.ts';
import type { ChoiceProps } from './dialog.tsx';

/** The latest round can be opened as it is. Of an older one, the seller gets a copy. */
export function EarlierRounds({ choice, state: { rounds, running } }: ChoiceProps) {
  // Nothing is sorted here, so the rounds have to arrive with the newest first. Rounds that aren't
  // read yet count as none.
  const [latest, ...older] = rounds ?? [];
  if (!latest) return null;
  // Running names the current action or is null; only 'open' makes the button below show that it
  // is loading.
  const busy = { disabled: running !== null, disabledReason: '正在处理，请稍候' };
  return (
    <section className="round-earlier">
      <h3>以前的链接</h3>
      <div className="controls">
        上次生成的内容（{shortTime(latest.created_at)}）
        <ActionButton
          size="small"
          {...busy}
          loading={running === 'open'}
          onClick={() => void choice.openRound(latest.plan_id)}
        >
          打开
        </ActionButton>
        <ActionButton size="small" {...busy} onClick={() => choice.setLinkCount(latest.link_count)}>
          用同样的数量
        </ActionButton>
      </div>
      {older.length > 0 && (
        <details>
          <summary>高级</summary>
          <ul>
            {older.map(({ plan_id, created_at, link_count, copyable }) => (
              <li key={plan_id} className="controls">
                {shortTime(created_at)} · {link_count} 个链接
                <ActionButton
                  size="small"
                  aria-label={`复制后修改 ${shortTime(created_at)}`}
                  disabled={running !== null || !copyable}
                  disabledReason={running ? busy.disabledReason : '这一次没有生成内容'}
                  onClick={() => void choice.copyRound(plan_id)}
                >
                  复制后修改
                </ActionButton>
              </li>
            ))}
          </ul>
        </details>
      )}
    </section>
  );
}
