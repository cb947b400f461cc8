/*
 * Shows the latest check results of one product at three depths. The visible lines follow the
 * grouping of `productLines`, and a tooltip over them lists the outcomes with their times.
 * Automatic corrections fold out underneath, merged where their text is equal. A product without
 * results gets a short placeholder instead.
 */
import { Tooltip } from 'antd';
import { normalizeStoreCode } from '../../contract/stores.ts';
import type { PrecheckResult } from '../../contract/tasks.ts';
import { shortTime } from '../kit/short-time.ts';
import type { Product } from './board/index.ts';
import { precheckOutcome } from './precheck-outcome.ts';
import { lineLabel, productLines } from './store-lines.ts';
import './precheck-results.css';

/** The results of the latest check of a product in its stores. */
export function ValidationResultList({ product }: { product: Product }) {
  const { precheckResults } = product;
  if (precheckResults.length === 0) return <span className="task-secondary">未预检</span>;
  const corrections = precheckResults.flatMap(result => result.corrections);
  return (
    <>
      <Tooltip
        classNames={{ root: 'validation-tooltip' }}
        title={fullLines(precheckResults).map(line => <div key={line}>{line}</div>)}
      >
        <div className="task-lines">
          {productLines(product).map(line => {
            // A line can stand for several stores. The result of its first task gives the text and
            // colour for the whole line.
            const key = line[0]?.task_key ?? '';
            const result = precheckResults.find(({ task_key }) => task_key === key);
            // A line without a result stays as an empty row.
            if (!result) return <div key={key} />;
            const { text, tone } = precheckOutcome(result);
            return (
              <div key={key} style={{ color: `var(--result-${tone})` }}>
                {lineLabel(line)}：{text}
              </div>
            );
          })}
        </div>
      </Tooltip>
      {corrections.length > 0 && <Corrections corrections={corrections} />}
    </>
  );
}

function Corrections({ corrections }: Pick<PrecheckResult, 'corrections'>) {
  // Most messages are the same in every store.
  const lines = new Set(
    corrections.map(({ field, before, after, reason }) => `${field}：${before} → ${after}（${reason}）`),
  );
  // Counts distinct texts, so the same correction in three stores counts as one.
  return (
    <details className="validation-corrections">
      <summary>自动修正 {lines.size} 处</summary>
      {[...lines].map(line => (
        <div key={line}>{line}</div>
      ))}
    </details>
  );
}

/** Stores with the same result share one line. */
function fullLines(results: readonly PrecheckResult[]): string[] {
  // The time is part of the key, so equal outcomes checked at different times get separate lines.
  // Each group has its own outcome text, which keeps the lines unique as React keys in the
  // tooltip.
  const alike = Map.groupBy(
    results,
    result => `${precheckOutcome(result).text}（${shortTime(result.checked_at)}）`,
  );
  return [...alike].map(([outcome, group]) => {
    // A label that normalises to an empty text is shown as 店铺.
    const stores = group.map(({ store_label }) => normalizeStoreCode(store_label) || '店铺');
    return `${stores.join('、')}：${outcome}`;
  });
}
