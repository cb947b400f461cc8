import type { Payload } from '../../../contract/commands/index.ts';
import { TITLE_LENGTH } from '../../../contract/limits.ts';
import { asList, requiredText } from '../../../contract/payload.ts';
import { now } from '../../clock.ts';
import type { Records } from '../../database.ts';
import { readProductDraft } from '../../drafts/records.ts';
import { refuse } from '../../refusal.ts';
import type { Sidecar } from '../../sidecar.ts';
import { readStore } from '../../stores.ts';
import { isLive } from '../../tasks/batches.ts';
import { namesOf, unapprovedDuplicates } from '../../tasks/duplicates.ts';
import { listingFindings } from '../../tasks/faults.ts';
import { type LinkListing, missingImages } from '../../tasks/link-listings.ts';
import { findTaskOfProduct, linkTask, placeOf, productOf, type Task } from '../../tasks/task-records.ts';
import { findRound, linksOf, type StoredLink, type StoredRound, summariesOf } from '../records.ts';
import { storeOf } from '../round-stores.ts';
import { listingsOf } from './published-content.ts';
import type { StartContent } from './start-records.ts';

/** Links of a round that can be published. */
export interface SelectedLinks {
  round: StoredRound;
  content: StartContent;
  /** What is published of all active links, by their ids. */
  listings: ReadonlyMap<string, LinkListing>;
  /** For the stores that don't have them yet. */
  tasks: Task[];
  /** Says which of the titles no store takes. Usually empty. */
  badTitles: string;
}

/** Refuses whatever can't be published as it is. It changes nothing. `own` are the tasks of a plan that this one replaces. */
export function selectLinks(request: object, sidecar: Sidecar, own: string[] = []): SelectedLinks {
  const { records } = sidecar;
  const content = contentOf(request);
  const { participating_link_ids: link_ids, store_record_ids: stores } = content;
  const round = findRound(records, content);
  const { plan_id, source, parent_record_id } = round;
  requirePlan(content, round, sidecar);
  const blocker = contentBlocker(round, records);
  if (blocker) throw refuse(`${source.product_code}还不能启动：${blocker}`, 'incomplete');
  const links = linksOf(records, round).filter(({ active }) => active);
  const chosen = links.filter(({ link_id }) => link_ids.includes(link_id));
  if (chosen.length < link_ids.length) throw refuse('所选链接有变化，请重新勾选', 'selection_changed');
  const listings = listingsOf(round, links, records);
  if (listings.size === 0)
    throw refuse(`${source.product_code}的填写记录已删除，不能再启动`, 'listing_deleted');
  for (const { link_id } of chosen) {
    const listing = listings.get(link_id) as LinkListing;
    const faults = [
      ...missingImages(sidecar.root, listing, round).slice(0, 1),
      ...listingFindings(listing, stores, sidecar).errors,
    ];
    if (faults.length > 0) throw refuse(`${source.product_code}还不能启动：${faults.join('；')}`, 'faulty');
  }

  // A prepared product has no tasks before its links are started.
  const draft = readProductDraft(records, parent_record_id);
  const product = draft ? productOf(draft) : findTaskOfProduct(records, parent_record_id);
  const tasks = stores.flatMap(store =>
    chosen.map(({ link_id, display_index, title }) => {
      const first_image = listings.get(link_id)?.assets[0]?.path ?? '';
      const link = { plan_id, link_id, display_index, title: title.current_title, first_image };
      return linkTask(link, product, store, records);
    }),
  );
  for (const task of tasks) if (!own.includes(task.key)) requireFree(task, records);
  return {
    round,
    content,
    listings,
    tasks: tasks.filter(({ status }) => status !== '已发布'),
    badTitles: badTitles(source.product_code, links),
  };
}

/** Fails unless the links have a time and stores of their round to go to. */
function requirePlan(
  { participating_link_ids, store_record_ids: stores, mode, scheduled_at }: StartContent,
  round: StoredRound,
  sidecar: Sidecar,
): void {
  if (participating_link_ids.length === 0 || stores.length === 0) throw nothingSelected();
  if (mode === '定时' && !(new Date(scheduled_at ?? '') > now(sidecar)))
    throw refuse('请选择将来的时间', 'time_passed');
  const foreign = stores.find(store => !round.store_record_ids.includes(store));
  const nameOf = (store: string) => storeOf(store, sidecar.records).store_name;
  if (foreign !== undefined)
    throw refuse(`${nameOf(foreign)}不在本轮生成范围内，请重新生成时把这家店也勾上`, 'foreign_store');
  const removed = stores.find(store => !readStore(sidecar.records, store));
  if (removed !== undefined)
    throw refuse(`${nameOf(removed)}已不在店铺列表中，请在“发布店铺”里去掉它`, 'removed_store');
}

function contentOf(request: object): StartContent {
  const { participating_link_ids, store_record_ids, mode, scheduled_at } = request as Payload;
  if (mode !== '立即' && mode !== '定时') throw refuse('不支持的启动方式', 'invalid_payload');
  return {
    plan_id: requiredText(request, 'plan_id'),
    participating_link_ids: texts(participating_link_ids),
    store_record_ids: texts(store_record_ids),
    mode,
    scheduled_at: mode === '定时' && typeof scheduled_at === 'string' ? scheduled_at : null,
  };
}

function texts(values: unknown): string[] {
  return [...new Set(asList(values).filter(value => typeof value === 'string'))];
}

export function nothingSelected() {
  return refuse('请先勾选商品和链接并选择店铺', 'nothing_selected');
}

/** What is missing before a round can be started. All of it is frozen then, so all of it has to be complete. */
export function contentBlocker(round: StoredRound, records: Records): string {
  if (round.frozen) return '';
  const links = Object.values(summariesOf(records, round)).filter(({ active }) => active);
  if (links.length === 0) return '链接都已停用';
  const incomplete = links.find(({ blocker }) => blocker);
  return incomplete ? `链接 ${incomplete.display_index} ${incomplete.blocker}` : '';
}

/** A link that may be on its way into a store, or in it, isn't started there again. */
export function requireFree(task: Task, records: Records): void {
  const { key, store, status, link } = task;
  const place = `${namesOf([task])}在“${store.platform_name}”`;
  if (isLive(records, key)) throw refuse(`${place}正在上架，请等它结束`, 'running');
  if (link?.planned_since) throw refuse(`${place}已有定时计划，请先取消原计划`, 'already_planned');
  if (status === '发布待确认') throw refuse(`${place}的结果还不清楚，请先核对结果`, 'unclear');
}

function badTitles(product_code: string, links: StoredLink[]): string {
  const lengths = links.map(({ display_index, title }) => ({
    display_index,
    length: [...title.current_title].length,
  }));
  return lengths
    .filter(({ length }) => length !== TITLE_LENGTH)
    .map(
      ({ display_index, length }) =>
        `${product_code}的链接 ${display_index}：标题有 ${length} 个字，要正好 ${TITLE_LENGTH} 个字`,
    )
    .join('\n');
}

/** Where nobody can be asked, no store gets a product a second time. */
export function requireNew(tasks: Task[], approval: string, records: Records): void {
  const { duplicate_pending, reasons } = unapprovedDuplicates(tasks, approval, records);
  if (duplicate_pending)
    throw refuse(
      `再次上架会产生重复商品：\n${reasons}\n仍要上架的话，请在“多链接任务”里勾选这个商品，再点“启动”`,
      'duplicate',
    );
}

/** Refuses links when their stores have all of them, or would get the same listing twice at once. */
export function requireOpen(tasks: Task[]): void {
  if (tasks.length === 0) throw refuse('所选链接在这些店铺都已上架', 'published');
  const listings = Map.groupBy(tasks, task => `${placeOf(task)}:${task.link?.title}`);
  const same = [...listings.values()].find(({ length }) => length > 1);
  if (same) throw refuse(`有链接标题一样（${namesOf(same)}），请改掉一个标题，或分开启动`, 'same_title');
}
