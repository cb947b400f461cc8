import type { ComponentProps } from 'react';
import type { TaskPhase } from '../../contract/task-phases.ts';
import { childrenText } from './actions/children-text.ts';
import { stateLabel } from './labels.ts';

export type Tone = 'error' | 'warning' | 'success' | 'info' | 'neutral';
export type WordTone = 'ok' | 'fail' | 'run' | 'wait' | 'warn' | 'cancel' | 'plain';

/** The first match decides. So 未通过 is an error, although it contains 通过. */
const TONES: readonly [words: RegExp, tone: Tone][] = [
  [/失败|错误|不通过|未通过|异常|未登录|未报名|过期|错过|拒绝|无效|error|failed|failure|invalid/, 'error'],
  [/取消|已替代|已跳过|空闲|未检测|未记录|cancelled|canceled|idle/, 'neutral'],
  [
    /待|需要处理|未完成|未保存|尚未|暂停|已提交|提交中|available|pending|paused|uncertain|unavailable/,
    'warning',
  ],
  [
    /成功|完成|通过|已发布|已保存|已创建|已加入|已登录|已报名|已核验|有效|正常|success|passed|published|completed|created|ready|current|updated|downloaded|valid/,
    'success',
  ],
];

const WORD_TONES: readonly [words: RegExp, tone: WordTone][] = [
  [/取消|已错过|已停用|cancelled|canceled/i, 'cancel'],
  [/需要?处理|需核对|待确认|待人工|待审核|暂停|相似度提醒|未就绪|未完成/, 'warn'],
  [/失败|错误|异常|未通过|无效|failed|error/i, 'fail'],
  [/生成中|上架中|执行中|处理中|正在|运行中|上传中|下载中|running|processing/i, 'run'],
  [/待上架|待执行|等待执行|未开始|尚未|pending/i, 'wait'],
  [/已上架|成功|空闲|已完成|已发布|已保存|已就绪|已登录|正常|通过|success|idle|completed/i, 'ok'],
];

const COLOR_TONES: Readonly<Record<string, WordTone>> = {
  green: 'ok',
  success: 'ok',
  red: 'fail',
  error: 'fail',
  orange: 'warn',
  gold: 'warn',
  warning: 'warn',
  processing: 'run',
  blue: 'run',
};

/** The page of publish tasks and that of a listing show them alike. */
export const TASK_PHASE_TONES: Readonly<Record<TaskPhase, Tone>> = {
  waiting: 'neutral',
  planned: 'info',
  running: 'info',
  paused: 'warning',
  success: 'success',
  failed: 'error',
  uncertain: 'warning',
  cancelled: 'neutral',
  missed: 'error',
};

/** The tone of a state. An alert about the state has the same type. */
export function statusTone(text: unknown): Tone {
  const words = String(text ?? '')
    .trim()
    .toLowerCase();
  return TONES.find(([pattern]) => pattern.test(words))?.[1] ?? 'info';
}

/**
 * The colour of a tag with a state. The words decide. The given colour is only used when no word is known. Without both,
 * the tag is plain.
 */
export function statusWordTone(text: unknown, color?: string): WordTone {
  const words = String(text ?? '').trim();
  return WORD_TONES.find(([pattern]) => pattern.test(words))?.[1] ?? COLOR_TONES[color ?? ''] ?? 'plain';
}

interface StatusTagProps extends ComponentProps<'span'> {
  status?: string;
  /** Replaces the tone that the words have. */
  kind?: Tone;
}

export function StatusTag({ status, kind, children, className = '', ...span }: StatusTagProps) {
  const words = status ?? childrenText(children);
  return (
    <span
      {...span}
      className={`status-tag tone-${kind ?? statusTone(words)} word-${statusWordTone(words)} ${className}`}
    >
      {children ?? stateLabel(status)}
    </span>
  );
}
