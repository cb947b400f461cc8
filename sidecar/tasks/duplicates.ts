import { writtenDigest } from '../../platform/digest.ts';
import type { Records } from '../database.ts';
import { hasEnded, readExecution } from './publish-steps.ts';
import { placeOf, readTasks, type Task } from './task-records.ts';

export interface Duplicates {
  duplicate_pending: boolean;
  /** Approves these duplicates, or some of them. After another run of one of the tasks it is no longer valid. */
  duplicate_token: string;
  error: string;
  /** A line for each reason, with all that it is true for. */
  reasons: string;
  /** Why each of these tasks would publish something a second time. */
  texts: ReadonlyMap<string, string>;
}

/**
 * The tasks whose store has the product already, or may have it, unless the seller has approved a second one. It doesn't matter
 * whether the store got it by itself or as a link.
 */
export function unapprovedDuplicates(
  tasks: Task[],
  approval: string | undefined,
  records: Records,
): Duplicates {
  const places = new Set(tasks.map(placeOf));
  const others = Map.groupBy(
    readTasks(records).filter(task => places.has(placeOf(task))),
    placeOf,
  );
  const repeated = tasks.flatMap((task): Duplicate[] => {
    const found = (others.get(placeOf(task)) ?? []).filter(
      other => isSameProduct(task, other) && mayBeInStore(task, other, records),
    );
    return found.length > 0 ? [{ task, found }] : [];
  });
  const approved = new Set(approval?.split(' '));
  const marks = repeated.flatMap(({ task, found }) =>
    found.map(({ key }) => markOf([task.key, key, readExecution(records, key)?.batch_id])),
  );
  if (marks.every(mark => approved.has(mark)))
    return { duplicate_pending: false, duplicate_token: '', error: '', reasons: '', texts: new Map() };
  const left = tasks.length - repeated.length;
  const reasons = reasonsOf(repeated);
  return {
    duplicate_pending: true,
    duplicate_token: marks.join(' '),
    error: `再次上架会产生重复商品${left > 0 ? `。只想上架其余 ${left} 条任务，请先返回核对，把店铺已有的标记为已完成` : ''}：\n${reasons}`,
    reasons,
    texts: new Map(repeated.map(({ task, found }) => [task.key, foundTexts(found).join('；')])),
  };
}

/** What the seller calls tasks, such as "SP-0001的链接 1、3". */
export function namesOf(tasks: readonly Task[]): string {
  return [...Map.groupBy(tasks, ({ product_code }) => product_code)]
    .map(([code, same]) => {
      const links = new Set(same.flatMap(({ link }) => link?.display_index ?? []));
      return links.size > 0 ? `${code}的链接 ${[...links].join('、')}` : code;
    })
    .join('、');
}

function markOf(duplicate: unknown[]): string {
  return writtenDigest(duplicate).slice(0, 16);
}

interface Duplicate {
  task: Task;
  /** What the store has already. */
  found: Task[];
}

/** The links of a product are different listings, unless they have the same title, as the copy of a link has. */
function isSameProduct({ key, link }: Task, other: Task): boolean {
  return key === other.key || !link || !other.link || link.title === other.link.title;
}

function mayBeInStore(task: Task, other: Task, records: Records): boolean {
  if (other.product_id !== '' || other.in_doubt) return true;
  const execution = other.key === task.key ? undefined : readExecution(records, other.key);
  return execution !== undefined && !hasEnded(execution);
}

/** Says what the stores have, not what is about to be published: a link can have the product itself as its duplicate. */
function reasonsOf(duplicates: Duplicate[]): string {
  const places = Map.groupBy(duplicates, ({ task }) => placeOf(task)).values();
  const lines = [...places].flatMap(same => {
    const { product_code } = (same[0] as Duplicate).task;
    return foundTexts(same.flatMap(({ found }) => found)).map(text => ({ text, product_code }));
  });
  return [...Map.groupBy(lines, ({ text }) => text)]
    .map(([text, same]) => same.map(({ product_code }) => product_code).join('、') + text)
    .join('\n');
}

/** What one store has of a product. */
function foundTexts(found: Task[]): string[] {
  const { own = [], links = [] } = Object.groupBy(new Set(found), ({ link }) => (link ? 'links' : 'own'));
  return [own, links]
    .flatMap(same => [...Map.groupBy(same, foundState)])
    .map(([state, same]) => {
      const numbers = new Set(same.flatMap(({ link }) => link?.display_index ?? []));
      const names = numbers.size > 0 ? `的链接 ${[...numbers].join('、')} ` : '';
      return `在“${same[0]?.store.platform_name}”${names}${state}`;
    });
}

/** Each link has another number. One line for all of them is easier to read. */
function foundState({ product_id, in_doubt, link }: Task): string {
  if (product_id) return link ? '已发布' : `已发布（商品ID ${product_id}）`;
  return in_doubt ? '可能已发布，请先在店铺后台核对' : '正在上架';
}
