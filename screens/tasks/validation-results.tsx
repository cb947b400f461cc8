/*
 * Shows how the latest check of a product went in its stores: a few short lines in the cell, the
 * full list in a tooltip, and the automatic corrections in a part that unfolds. Short and full
 * lines take their wording from the same outcome text, so they can't contradict each other. The
 * verdict behind that text also sets the colour class and decides which lines stay when there are
 * too many.
 */
import { Tooltip } from 'antd';
import { normalizeStoreCode } from '../../contract/stores.ts';
import type { PrecheckResult } from '../../contract/tasks.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { shortTime } from '../kit/short-time.ts';
import type { Product } from './board/index.ts';
import { storeLines } from './store-lines.ts';
import './validation-results.css';

/** The worst result is the first. When a check is in doubt, only the seller's approval is missing. */
const VERDICTS = ['failed', 'doubted', 'passed'] as const;
type Verdict = (typeof VERDICTS)[number];

const WORDS: Record<Verdict, string> = { failed: '未通过', doubted: '待确认', passed: '通过' };

/**
 * The line for the rest counts too: five lines become the three worst and one that sums up the
 * other two.
 */
const MOST_LINES = 4;

/**
 * `stores` is how many stores the line stands for, so that merged lines can be added up.
 */
interface Line {
  key: string;
  verdict: Verdict;
  stores: number;
  text: string;
}

/** The results of the latest check of a product in its stores. The row stays low, however many stores there are. */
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
          {shortLines(precheckResults).map(({ key, verdict, text }) => (
            <div key={key} className={`validation-${verdict}`}>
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
  // Most messages are the same in every store.
  const lines = new Set(
    corrections.map(({ field, before, after, reason }) => `${field}：${before} → ${after}（${reason}）`),
  );
  // The number counts different corrections: the same one in three stores is 1.
  return (
    <details className="validation-corrections validation-passed">
      <summary>自动修正 {lines.size} 处</summary>
      {[...lines].map(line => (
        <div key={line}>{line}</div>
      ))}
    </details>
  );
}

/** Stores with the same result share one line. */
function fullLines(results: readonly PrecheckResult[]): string[] {
  // The time is part of the key, so stores with the same outcome but different times get separate
  // lines.
  const alike = Map.groupBy(results, result => `${outcomeOf(result)}（${shortTime(result.checked_at)}）`);
  return [...alike].map(([outcome, group]) => `${group.map(storeOf).join('、')}：${outcome}`);
}

function shortLines(results: readonly PrecheckResult[]): Line[] {
  const lines = storeLines(results, outcomeOf).map(lineOf);
  if (lines.length <= MOST_LINES) return lines;

  // The sort works on a copy and is stable, so lines with the same verdict keep their order.
  const worstFirst = lines.toSorted((a, b) => VERDICTS.indexOf(a.verdict) - VERDICTS.indexOf(b.verdict));
  // `splice` cuts the list in two: the first three stay in `worstFirst`, and the others are
  // returned.
  const rest = worstFirst.splice(MOST_LINES - 1);
  // The rest is sorted and has at least two lines, so its first one carries the worst verdict
  // among them.
  const { verdict } = rest[0] as Line;
  const stores = rest.reduce((sum, line) => sum + line.stores, 0);
  // 通过 is added only when the worst of the rest has passed, and then all of them have.
  const text = `另有 ${stores} 家${verdict === 'passed' ? WORDS.passed : ''}`;
  return [...worstFirst, { key: 'rest', verdict, stores, text }];
}

/** For one store, or for many with the same result. */
function lineOf(results: PrecheckResult[]): Line {
  // Needs at least one result. The first one speaks for the group, since they share their outcome.
  const [result] = results as [PrecheckResult];
  const stores = results.length;
  const who = stores === 1 ? `${storeOf(result)}：` : `${stores} 家`;
  return { key: result.task_key, verdict: verdictOf(result), stores, text: who + outcomeOf(result) };
}

/**
 * A label without a usable code falls back to the general word.
 */
function storeOf({ store_label }: PrecheckResult): string {
  return normalizeStoreCode(store_label) || '店铺';
}

/**
 * `ok` decides first. An error outweighs the request for approval, so a check with both has failed
 * and is not in doubt.
 */
function verdictOf({ ok, error, requires_confirmation }: PrecheckResult): Verdict {
  if (ok) return 'passed';
  return requires_confirmation && !error ? 'doubted' : 'failed';
}

/**
 * Joins the parts that are not empty, as in “待确认 · 2 条提醒”. Approved warnings are no longer counted
 * but shown as 已确认, and a plain failure doesn't mention its warnings.
 */
function outcomeOf(result: PrecheckResult): string {
  const { ok, error, warnings, warnings_approved, requires_confirmation } = result;
  const parts = [WORDS[verdictOf(result)], redactSecrets(error)];
  if (ok && warnings_approved) parts.push('已确认');
  else if (warnings.length > 0 && (ok || requires_confirmation)) parts.push(`${warnings.length} 条提醒`);
  return parts.filter(Boolean).join(' · ');
}
