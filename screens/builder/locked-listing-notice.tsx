import { ArrowRightOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { memo } from 'react';
import {
  type Draft,
  type DraftState,
  type Publication,
  targetStores,
} from '../../contract/listings/drafts.ts';
import type { TaskPhase } from '../../contract/task-phases.ts';
import { RunButton } from '../kit/actions/index.ts';
import { userErrorText } from '../kit/error-text.ts';
import { SampleTag } from '../kit/page/index.ts';
import { shortTime } from '../kit/short-time.ts';
import { copyDraft } from './copy-draft.ts';
import { type Listing, MAIN_ACTIONS, SEE_TASKS } from './create-and-start.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import { hasOnlyLinksLeft, isPublished, isUnderWay } from './draft-standing.ts';

interface Props {
  draft: Draft;
  busy: boolean;
  listing: Listing;
  editor: DraftEditor;
}

interface Saying {
  type: 'success' | 'info' | 'warning' | 'error';
  title: string;
  lines: (string | false | undefined)[];
}

const NEXT_STEPS: Partial<Record<DraftState, string>> = {
  syncing: '上次创建没有完成。继续时会先核对，不会重复创建。',
  created: '商品记录已创建。继续后加入上架列表，并开始上架。',
  ready: '商品待上架。继续后转到上架任务并开始上架。',
};

/** How the seller can still correct a draft that is locked. */
const HOW_TO_CORRECT: Partial<Record<DraftState, string>> = {
  created: '资料不能再改。要修改，请复制为新商品，改好后用新商品上架。',
  ready: '资料不能再改。要修改，请复制为新商品，只选还没有上架的店铺，再到上架任务里把原任务标记为已取消。',
};

/** What has become of the publish tasks, as long as not all stores have the product. */
const OF_TASKS: Partial<Record<TaskPhase, [type: Saying['type'], title: string, text: string]>> = {
  planned: ['info', '已计划定时上架', '到时间会自动开始。要改时间，请到上架任务。'],
  running: ['info', '上架进行中', '可以去其他页面。要暂停或停止，请到上架任务。'],
  paused: ['warning', '上架已暂停', '请到上架任务里继续。'],
  uncertain: [
    'warning',
    '有店铺的上架结果待确认',
    '商品可能已经在店铺里。请先到店铺后台核对，再到上架任务里标记结果。',
  ],
  failed: ['error', '有店铺上架失败', '继续后只在还没有上架的店铺重新上架。'],
  cancelled: [
    'info',
    '有店铺的上架已取消',
    '取消只改记录，已经在店铺里的商品不会下架。继续后转到上架任务，确认后重新上架。',
  ],
  missed: ['warning', '已错过定时上架', '继续后转到上架任务并开始上架。'],
};

const OF_LINKS = [
  'warning',
  '还有链接没有上架',
  '其余的链接，请到上架任务的“多链接任务”里启动或重试。',
] as const;

/** How far a listing is that can't be changed any more, and the next step if there is one. */
export const StandingNotice = memo(({ draft, busy, listing, editor }: Props) => {
  // A newer sidecar may have further states. Nobody knows the next step then.
  if (!NEXT_STEPS[draft.state]) return null;
  const { type, title, lines } = sayingOf(draft);
  return (
    <Alert
      className="builder-notice"
      type={type}
      showIcon
      title={
        <>
          {title} {draft.publication?.phase === 'success' && <SampleTag />}
        </>
      }
      description={lines.map(line => line && <p key={line}>{line}</p>)}
      action={
        <>
          {/* The copy comes last: the other button disappears when the last store has the product. */}
          {!isPublished(draft) && (
            <RunButton
              uiRole="functional"
              icon={<ArrowRightOutlined />}
              disabled={busy}
              run={isUnderWay(draft) ? listing.openTasks : listing.createAndStart}
            >
              {isUnderWay(draft) ? SEE_TASKS : '继续'}
            </RunButton>
          )}
          {HOW_TO_CORRECT[draft.state] && (
            <RunButton disabled={busy} run={() => copyDraft(editor)}>
              复制为新商品
            </RunButton>
          )}
        </>
      }
    />
  );
});

function sayingOf(draft: Draft): Saying {
  const { state, publication } = draft;
  if (publication?.phase === 'success') return published(publication);
  const ofTasks = hasOnlyLinksLeft(draft) ? OF_LINKS : publication && OF_TASKS[publication.phase];
  const [type, title, text] = ofTasks ?? ['info', MAIN_ACTIONS[state], NEXT_STEPS[state]];
  const standing = `${publication ? storesSoFar(draft, publication) : ''}${text}`;
  const failures = publication?.phase === 'failed' && failuresOf(publication);
  // There is no task left that the seller would have to cancel.
  const correction = HOW_TO_CORRECT[publication?.phase === 'cancelled' ? 'created' : state];
  return { type, title, lines: [failures, standing, !isUnderWay(draft) && correction] };
}

function published({ published_in: stores, published_at: at }: Publication): Saying {
  const facts = [at && shortTime(at), stores.join('、')].filter(Boolean).join(' · ');
  return {
    type: 'success',
    // Another sidecar may not name the stores.
    title: stores.length > 0 ? `已上架到 ${stores.length} 家店铺` : '已上架',
    lines: [`${facts && `${facts}。`}改价格或资料，请到店铺后台；要在其他店铺上架，请复制为新商品。`],
  };
}

/** What the reasons say about the publish tasks' own button isn't for here. */
function failuresOf({ failed_in: stores = [] }: Publication): string {
  const reasons = stores.map(
    ({ store, reason }) => `${store}：${userErrorText(reason).replace(/，再点“(启动|重试)”|。$/g, '')}`,
  );
  return reasons.length > 0 ? `${reasons.join('；')}。` : '失败的原因在上架任务里。';
}

/** Nothing before the first store has the product. */
function storesSoFar({ form }: Draft, { phase, published_in: stores }: Publication): string {
  if (stores.length === 0) return '';
  // A store keeps the product when only its task was marked.
  if (phase === 'cancelled') return `${stores.join('、')} 已上架。`;
  return `${stores.length}/${targetStores(form).length} 家店铺已上架：${stores.join('、')}。`;
}
