import type { DraftCheck } from '../listings/drafts.ts';
import { withoutQuotes } from '../unclear-failures.ts';
import { textsOf } from './draft-parts.ts';
import type { CheckIssue, IssueKind, IssueTarget } from './index.ts';
import { type Judgement, judgedBy } from './judgement.ts';

/** The last formal check of a draft, and whether it still describes the draft as it is. */
export interface LastCheck {
  check?: DraftCheck | null;
  checkCurrent?: boolean;
}

/**
 * The check answers with sentences. Their words tell which section they are about, but not what they quote: a SKU can be called
 * “日期章”. The first match counts.
 */
const TARGET_WORDS: [words: RegExp, target: IssueTarget][] = [
  [/店铺|日期|运费|发货/, 'target'],
  [/SKU|规格|价格|库存|编码/i, 'sku'],
  [/资质/, 'qualification'],
  [/类目|属性/, 'category'],
  [/标题|描述/, 'basic'],
  [/图片|主图|详情图|素材/, 'materials'],
];

const KIND_WORDS: [words: RegExp, kind: IssueKind][] = [
  [/确认|预警/, '预警'],
  [/重复|冲突|不一致|不匹配|映射变化/, '冲突'],
];

/** The last check, if it is still valid. */
export function currentCheck({ check, checkCurrent }: LastCheck): DraftCheck | null {
  return checkCurrent && typeof check?.ok === 'boolean' ? check : null;
}

/** The draft has passed, and all warnings were approved. */
export function hasPassed(check: DraftCheck | null): boolean {
  return check?.ok === true && check.requires_confirmation !== true;
}

export function judgeFormal(last: LastCheck): Judgement {
  if (last.check && last.checkCurrent === false)
    return { ...oneIssue('建议', '检查结果已过期，请重新检查'), status: 'expired' };
  const check = currentCheck(last);
  if (!check) return { ...oneIssue('建议', '还没有检查，请先检查'), status: 'needs_check' };
  if (hasPassed(check)) return { status: 'passed', issues: [], hints: [] };
  const errors = textsOf(check.errors);
  // With errors, an approval of the warnings wouldn't help.
  if (errors.length > 0) return judgedErrors(errors);
  if (check.requires_confirmation) return oneIssue('预警', '有预警需要你确认');
  return oneIssue('缺失', '检查没有通过，请重新检查');
}

export function warningHints(check: DraftCheck): CheckIssue[] {
  const kind = check.requires_confirmation ? '预警' : '建议';
  return textsOf(check.warnings).map(message => ({ kind, target: targetOf(message), message }));
}

function judgedErrors(errors: string[]): Judgement {
  const hints = errors.map(message => {
    const kind = KIND_WORDS.find(([words]) => words.test(withoutQuotes(message)))?.[1] ?? '缺失';
    return { kind, target: targetOf(message), message };
  });
  return { status: 'blocked', issues: errors, hints };
}

function targetOf(text: string): IssueTarget {
  return TARGET_WORDS.find(([words]) => words.test(withoutQuotes(text)))?.[1] ?? 'formal';
}

function oneIssue(kind: IssueKind, message: string): Judgement {
  return judgedBy([{ kind, target: 'formal', message }]);
}
