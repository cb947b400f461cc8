/*
 * Lists the rounds already made for the product, the latest on its own and the older ones folded
 * away. It keeps no state: opening, copying and reusing a link count go through the choice, whose
 * state decides what is shown and when the buttons are closed.
 */
import type { MultiLinkRound } from '../../../contract/rounds/state.ts';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { shortTime } from '../../kit/short-time.ts';
import type { ChoiceProps } from './round-choice.ts';
import type { StoreChoice } from './store-choices.ts';

/** Each can be opened as it is: what it still waits for comes only there. Of an older one, the seller also gets a copy. */
export function EarlierRounds({ choice, state: { rounds, stores, running } }: ChoiceProps) {
  // Relies on the list being newest first. Null, before the first read, and an empty list both end
  // in rendering nothing.
  const [latest, ...older] = rounds ?? [];
  if (!latest) return null;
  // Spread into each button. "as const" keeps size a literal type instead of a plain string.
  const busy = { size: 'small', disabled: running !== null } as const;
  return (
    <section className="round-earlier">
      <h3>以前的链接</h3>
      <p className="hint">做好的，在“多链接任务”里上架，不用再生成。</p>
      <div className="controls">
        上次生成的内容（{shortTime(latest.created_at)}）
        <RunButton {...busy} run={() => choice.openRound(latest.plan_id)}>
          打开
        </RunButton>
        <ActionButton {...busy} onClick={() => choice.setLinkCount(latest.link_count)}>
          用同样的数量
        </ActionButton>
      </div>
      <p className="hint">{contentText(latest, stores)}</p>
      {older.length > 0 && (
        <details>
          <summary>高级</summary>
          <ul>
            {older.map(round => {
              // copyable closes only the copy button, whose own disabled comes after the spread
              // and so has to include busy.disabled again.
              const { plan_id, copyable } = round;
              const time = shortTime(round.created_at);
              return (
                <li key={plan_id}>
                  <div className="controls">
                    {time}
                    <RunButton {...busy} aria-label={`打开 ${time}`} run={() => choice.openRound(plan_id)}>
                      打开
                    </RunButton>
                    <RunButton
                      {...busy}
                      aria-label={`复制后修改 ${time}`}
                      disabled={busy.disabled || !copyable}
                      disabledReason={copyable ? undefined : '还在生成、已定时上架，或没有内容，请先打开看看'}
                      run={() => choice.copyRound(plan_id)}
                    >
                      复制后修改
                    </RunButton>
                  </div>
                  <p className="hint">{contentText(round, stores)}</p>
                </li>
              );
            })}
          </ul>
        </details>
      )}
    </section>
  );
}

/**
 * Two links for ST01, already published, and a store without a code named 暖屿 give "2 个链接 ·
 * ST01（已上架）、暖屿".
 */
function contentText(round: MultiLinkRound, stores: readonly StoreChoice[]): string {
  const { link_count, stores: ids, published_store_ids } = round;
  // Follows the order of the task's stores. A store of the round that the task doesn't have is
  // left out.
  const names = stores
    .filter(({ store_record_id }) => ids.includes(store_record_id))
    .map(({ store_record_id, code, store_name }) =>
      published_store_ids.includes(store_record_id) ? `${code || store_name}（已上架）` : code || store_name,
    );
  // Dropping empty parts avoids a dangling separator when no store name is left.
  return [`${link_count} 个链接`, names.join('、')].filter(Boolean).join(' · ');
}
