import { message } from 'antd';
import type {
  MultiLinkStart,
  MultiLinkStartReply,
  MultiLinkTaskRow,
} from '../../../contract/rounds/publishing.ts';
import type { Ask } from '../../kit/actions/index.ts';
import { copyRound } from '../copy-round.ts';
import { sendAction } from '../send-action.ts';

type Wish = Pick<MultiLinkStart, 'selections' | 'store_record_ids' | 'mode' | 'scheduled_at'>;

/** Null when the seller has said no. Of a round whose titles no store takes, they can get a copy to change. */
type Outcome = 'started' | { source: string; copy: string } | null;

interface OpenStart {
  id: string;
  planIds: string[];
  /** Ends the wait for its answer. Null when nobody waits for it any more. */
  foundBegun: (() => void) | null;
}

/**
 * Those that have failed so far may have begun all the same. By what was chosen. The seller may leave the page and press the
 * button again later.
 */
const open = new Map<string, OpenStart>();
const START_LIMIT = { unanswered: '结果未知：链接可能已经启动。请再点一次，不会重复启动。' };

const BEGUN: MultiLinkStartReply = {
  start_confirmed: true,
  message: '',
  confirmation_required: false,
  title_adjustments: [],
  confirmation_kinds: { restart: false, duplicate: false },
};

/** Starts links so that each choice begins only once, however often the seller has to click. */
export function createStarts(ask: Ask) {
  /** Asks whatever the stores give cause to ask. They can change while the seller reads. Null when they have said no. */
  async function agreed(request: MultiLinkStart): Promise<MultiLinkStartReply | null> {
    const reply = await sendAction('v2_task_start', request, START_LIMIT);
    if (!reply.confirmation_required || reply.title_adjustments.length > 0) return reply;
    const goesOn = await ask({
      title: '重新发布提醒',
      content: reply.message,
      okText: '确认继续',
      cancelText: '返回',
    });
    const { restart, duplicate } = reply.confirmation_kinds;
    return goesOn
      ? agreed({
          ...request,
          restart_confirmed: request.restart_confirmed || restart,
          duplicate_confirmed: request.duplicate_confirmed || duplicate,
        })
      : null;
  }

  return {
    /** Throws with the reason when it has failed. The same wish is then the same start. */
    async start(wish: Wish): Promise<Outcome> {
      const key = JSON.stringify(wish);
      const planIds = wish.selections.map(({ plan_id }) => plan_id);
      const start: OpenStart = open.get(key) ?? { id: crypto.randomUUID(), planIds, foundBegun: null };
      open.set(key, start);
      const begun = Promise.withResolvers<MultiLinkStartReply>();
      start.foundBegun = () => begun.resolve(BEGUN);
      const request = { ...wish, start_request_id: start.id };
      try {
        const answer = agreed({ ...request, restart_confirmed: false, duplicate_confirmed: false });
        const reply = await Promise.race([answer, begun.promise]);
        const [first, ...others] = reply?.title_adjustments ?? [];
        if (reply && !first && !reply.start_confirmed)
          throw new Error(reply.message || '没有启动，请再点一次');
        open.delete(key);
        if (!reply) return null;
        if (first) return await offerCopy(first.plan_id, reply.message, others.length > 0);
        void message.success(wish.mode === '定时' ? '已安排定时启动' : '已启动');
        return 'started';
      } finally {
        start.foundBegun = null;
      }
    },

    /** Looks for starts whose answer hasn't come. Answers the rounds of those that seemed to have failed. */
    findBegun(rows: readonly MultiLinkTaskRow[]): string[] {
      const ids = rows.map(({ latest_task }) => latest_task?.start_request_id);
      const begun = [...open].filter(([, { id }]) => ids.includes(id));
      for (const [, { foundBegun }] of begun) foundBegun?.();
      const lost = begun.filter(([, { foundBegun }]) => !foundBegun);
      for (const [key] of lost) open.delete(key);
      if (lost.length > 0) void message.success('刚才的启动已收到，结果见列表');
      return lost.flatMap(([, { planIds }]) => planIds);
    },
  };

  async function offerCopy(source: string, reason: string, isOneOfMany: boolean): Promise<Outcome> {
    const wantsCopy = await ask({
      title: '标题需要调整',
      // The reasons can be so many that one has to scroll.
      content: `可以复制一份，改好标题再启动。原来的内容不变。${isOneOfMany ? '一次复制一轮，先复制第一个。' : ''}\n${reason}`,
      okText: '复制并修改',
      cancelText: '关闭',
      leadsAway: true,
    });
    return wantsCopy ? { source, copy: (await copyRound(source)).plan_id } : null;
  }
}
