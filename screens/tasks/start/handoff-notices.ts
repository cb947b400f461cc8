/*
 * Puts the course of an automatic start into words for the seller. handoffNotice turns the state
 * of a start into one sentence, using its progress or publish date where the state alone says too
 * little. reportEnding shows a closing message from the counts of finished tasks.
 */
import { message } from 'antd';
import type { HandoffState } from '../../kit/task-handoff.ts';
import type { Start } from './steps-to-running.ts';

/**
 * The two excluded states have no fixed text, so handoffNotice must return for them before it
 * looks in here. A new HandoffState without an entry fails the type check.
 */
const NOTICES: Record<Exclude<HandoffState, 'consumed' | 'selection_only'>, string> = {
  prepared: '',
  starting: '正在启动任务…',
  started: '任务已开始运行，可在任务列表和运行记录查看进度。',
  already_published: '目标店铺都已经有这个商品，不用再上架。',
  needs_confirmation: '预检发现异常，已停止自动启动，等待人工处理。',
  cancelled: '已取消本次执行，不会自动重试。',
  blocked: '自动启动没有完成',
  unconfirmed: '启动结果待核对，不会自动重试。任务一旦运行，这里会更新。',
  uncertain: '启动结果待核对，不会自动重试。任务一旦运行，这里会更新。',
};

/** The notices about a product that was handed over. */
export function handoffNotice({ state, progress, request }: Start, today: string): string {
  if (state === 'consumed') return consumedNotice(progress);
  if (state === 'needs_confirmation' && progress.validated) return '等待确认，确认后继续启动。';
  if (state === 'selection_only') return selectionNotice(request.publishDate, today);
  if (state === 'cancelled') return progress.reason || NOTICES.cancelled;
  if (state === 'blocked') return `${NOTICES.blocked}：${progress.reason}`;
  return NOTICES[state];
}

function consumedNotice({ synced, validated }: Start['progress']): string {
  if (validated) return '数据预检已通过，正在启动任务…';
  return synced ? '上架任务已同步，正在数据预检…' : '正在同步上架任务…';
}

/**
 * The dates are compared as text, which matches the calendar order for a form like 2026-12-30.
 */
function selectionNotice(publishDate: string, today: string): string {
  if (publishDate > today) return '未来日期方案已同步并预选，请使用“定时启动”自行选择时间；未创建定时计划。';
  if (publishDate < today) return '非当天方案已同步并预选，不自动启动。';
  return '这个商品不是今天创建的，已勾选，不会自动启动。请核对后点“启动”。';
}

export function reportEnding({ published, failed, unclear }: NonNullable<Start['ended']>): void {
  const parts = [
    published && `${published} 条已发布`,
    failed && `${failed} 条失败`,
    unclear && `${unclear} 条待确认，请在店铺后台核对`,
  ];
  // Any failed or unclear task makes it a warning, even beside published ones. Counts of zero drop
  // out: 2 published, 1 failed and 0 unclear give "任务已结束：2 条已发布，1 条失败".
  if (failed || unclear) void message.warning(`任务已结束：${parts.filter(Boolean).join('，')}`);
  else if (published) void message.success(`已发布 ${published} 条任务`);
  else void message.info('任务已停止');
}
