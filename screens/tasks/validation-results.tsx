import { Tooltip } from 'antd';
import { normalizeStoreCode } from '../../contract/stores.ts';
import type { PrecheckResult } from '../../contract/tasks.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { shortTime } from '../kit/short-time.ts';
import type { Product } from './board/index.ts';
import './validation-results.css';

/** From so many stores on that say the same, only their number is shown. */
const MANY_ALIKE = 4;
const MOST_LINES = 4;

interface Line {
  key: string;
  ok: boolean;
  /** All that is missing is the seller's word. */
  doubted: boolean;
  stores: number;
  text: string;
}

/** What the latest check says of a product in each of its stores. However many they are, its row stays low. */
export function ValidationResultList({ product: { precheckResults } }: { product: Product }) {
  if (precheckResults.length === 0) return <span className="validation-none">未预检</span>;
  const corrections = precheckResults.flatMap(result => result.corrections);
  return (
    <>
      <Tooltip
        classNames={{ root: 'validation-tooltip' }}
        title={fullLines(precheckResults).map(line => <div key={line}>{line}</div>)}
      >
        <div className="validation-results">
          {shortLines(precheckResults).map(({ key, ok, doubted, text }) => (
            <div key={key} className={`validation-${ok ? 'passed' : doubted ? 'doubted' : 'failed'}`}>
              {text}
            </div>
          ))}
        </div>
      </Tooltip>
      {corrections.length > 0 && <Corrections corrections={corrections} />}
    </>
  );
}

function Corrections({ corrections }: Pick<PrecheckResult, 'corrections'>) {
  // Most of them are the same in every store.
  const lines = new Set(
    corrections.map(({ field, before, after, reason }) => `${field}：${before} → ${after}（${reason}）`),
  );
  return (
    <details className="validation-corrections validation-passed">
      <summary>自动修正 {lines.size} 处</summary>
      {[...lines].map(line => (
        <div key={line}>{line}</div>
      ))}
    </details>
  );
}

/** One line for all stores that say the same. */
function fullLines(results: readonly PrecheckResult[]): string[] {
  const alike = Map.groupBy(results, result => `${outcomeOf(result)}（${shortTime(result.checked_at)}）`);
  return [...alike].map(([outcome, group]) => `${group.map(storeOf).join('、')}：${outcome}`);
}

function shortLines(results: readonly PrecheckResult[]): Line[] {
  const alike = [...Map.groupBy(results, outcomeOf)];
  const lines = alike.flatMap(([outcome, group]): Line[] => {
    if (group.length < MANY_ALIKE)
      return group.map(result => lineOf([result], `${storeOf(result)}：${outcome}`));
    return [lineOf(group, `${group.length} 家${outcome}`)];
  });
  if (lines.length <= MOST_LINES) return lines;

  const failedFirst = lines.toSorted((a, b) => Number(a.ok) - Number(b.ok));
  const rest = failedFirst.splice(MOST_LINES - 1);
  const stores = rest.reduce((sum, line) => sum + line.stores, 0);
  const ok = rest.every(line => line.ok);
  const doubted = rest.every(line => line.ok || line.doubted);
  return [...failedFirst, { key: 'rest', ok, doubted, stores, text: `另有 ${stores} 家${ok ? '通过' : ''}` }];
}

function lineOf(results: PrecheckResult[], text: string): Line {
  const [result] = results as [PrecheckResult];
  return { key: result.task_key, ok: result.ok, doubted: isDoubted(result), stores: results.length, text };
}

function storeOf({ store_label }: PrecheckResult): string {
  return normalizeStoreCode(store_label) || '店铺';
}

function isDoubted({ requires_confirmation, error }: PrecheckResult): boolean {
  return requires_confirmation && !error;
}

function outcomeOf(result: PrecheckResult): string {
  const { ok, error, warnings, requires_confirmation } = result;
  const parts = [ok ? '通过' : isDoubted(result) ? '待确认' : '未通过', redactSecrets(error)];
  if (requires_confirmation) parts.push(`${warnings.length} 条提醒`);
  else if (ok && warnings.length > 0) parts.push('已确认');
  return parts.filter(Boolean).join(' · ');
}
