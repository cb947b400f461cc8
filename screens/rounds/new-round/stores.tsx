/*
 * Shows a checkbox for each store of the product, with what the store has of it already, and the
 * link count below. No tick is kept here: a click goes to `choice.chooseStore`, and the boxes
 * follow `chosen` in the state. Earlier rounds that could not be read are reported with a retry,
 * and the boxes stay usable meanwhile.
 */
import { Checkbox } from 'antd';
import { MAX_ROUND_STORES } from '../../../contract/limits.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { LinkCount } from './link-count.tsx';
import type { ChoiceProps, RoundChoiceState } from './round-choice.ts';
import { isFree, type StoreChoice } from './store-choices.ts';

/** For which stores links are made, and how many. */
export function Stores({ choice, state }: ChoiceProps) {
  const { stores, chosen, running, roundsFailure } = state;
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset has a frame and a width of its own */}
      <section className="round-stores" role="group" aria-labelledby="round-stores">
        <h3 id="round-stores">目标店铺</h3>
        <p className="hint">{countText(state)}</p>
        {stores.map(store => {
          const { store_record_id: id } = store;
          const isChosen = chosen.includes(id);
          // An empty reason means that the box is open. Otherwise the same text closes it and
          // tells why as its tooltip.
          const closed = closedReason(isChosen, chosen.length);
          return (
            <Checkbox
              key={id}
              title={closed}
              checked={isChosen}
              disabled={running !== null || closed !== ''}
              onChange={({ target }) => choice.chooseStore(id, target.checked)}
            >
              {nameOf(store)}
              <Standing store={store} isChosen={isChosen} />
            </Checkbox>
          );
        })}
        {roundsFailure && (
          <FailedNotice inForm title="没能读到以前的链接" reason={roundsFailure} retry={choice.readRounds} />
        )}
      </section>
      <LinkCount choice={choice} state={state} />
    </>
  );
}

function nameOf({ store_name, code }: StoreChoice): string {
  return [store_name || '店铺名称未填写', code].filter(Boolean).join(' · ');
}

/** What the store has of the product already. */
function Standing({ store, isChosen }: { store: StoreChoice; isChosen: boolean }) {
  if (isFree(store)) return null;
  // A store that isn't ticked gets a short note. Ticking it turns the note into a question, so
  // that a repeat is noticed.
  if (!isChosen) return <small>（{store.published ? '已上架' : '已生成过链接'}）</small>;
  return (
    <span className="round-again">
      {store.published
        ? '这家店已上架过这个商品，确认要再生成吗'
        : '这家店已生成过这个商品的链接，确认要再生成吗'}
    </span>
  );
}

/** Why a store can't be ticked, or not be left out. */
function closedReason(isChosen: boolean, chosen: number): string {
  // With one store chosen, its own box is closed and the others stay open. At the limit it is the
  // reverse: ticked boxes can be cleared, and the rest are closed.
  if (isChosen) return chosen === 1 ? '至少要有一家店铺' : '';
  return chosen < MAX_ROUND_STORES ? '' : `一次最多 ${MAX_ROUND_STORES} 家店铺，请先去掉一家`;
}

function countText({ stores, chosen, rounds, roundsFailure }: RoundChoiceState): string {
  // Until the earlier rounds are read or have failed, it isn't known which stores are free, so
  // only the total is told.
  if (!rounds && !roundsFailure && chosen.length === 0) return `这个商品共 ${stores.length} 家店铺`;
  if (chosen.length === 0 && !stores.some(isFree))
    return '每家店铺都上架过，或已生成过链接。要再生成，请勾选店铺。';
  // Five stores, two chosen and one published give "这个商品共 5 家店铺，已选 2 家，1 家已上架", as long as five is
  // within the limit. The limit is only named when there are more stores than it allows.
  const published = stores.filter(store => store.published).length;
  return [
    `这个商品共 ${stores.length} 家店铺`,
    `已选 ${chosen.length} 家${stores.length > MAX_ROUND_STORES ? `（最多 ${MAX_ROUND_STORES} 家）` : ''}`,
    ...(published > 0 ? [`${published} 家已上架`] : []),
  ].join('，');
}
