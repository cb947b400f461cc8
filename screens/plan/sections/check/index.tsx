/*
 * Draws the card that the seller reads before adopting a plan: a sentence on what happens next,
 * the rows of the check and the adopted version. All three read the same editor, and only the
 * sentence is worked out here.
 */
import { SettingOutlined } from '@ant-design/icons';
import { ActionButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import { planCompletion } from '../../completion.ts';
import { PlanRows } from '../../plan-editor/check/index.tsx';
import type { Editor } from '../../plan-editor/editor.ts';
import { nextSteps } from '../../plan-editor/next-step.ts';
import { AdoptedVersion } from './adopted-version.tsx';

/** What the seller looks at before a plan is adopted. The main button above adopts it. */
export function CheckSection({ editor }: { editor: Editor }) {
  return (
    <Card
      title="方案检查"
      actions={
        <ActionButton
          size="small"
          uiRole="functional"
          icon={<SettingOutlined />}
          onClick={() => editor.open(editor.facts.plan ? 'check' : 'contents')}
        >
          方案设置
        </ActionButton>
      }
    >
      <p className="hint">{whatFollows(editor)}</p>
      <PlanRows editor={editor} />
      <AdoptedVersion editor={editor} />
    </Card>
  );
}

/**
 * The first case that fits wins, so the order matters. Adopted plans and missing plans are settled
 * first; the later cases can rely on a plan that isn't adopted yet.
 */
function whatFollows(editor: Editor): string {
  const { job, facts } = editor;
  const { canComplete, canCreateTask } = planCompletion(job);
  const { hint } = nextSteps(editor);
  // The rows below say what it is.
  if (facts.isAdopted && !canCreateTask) return '请先处理下面的问题，再重新采用方案。';
  if (facts.isAdopted || !facts.plan) return `${hint}。`;
  // Comes before the question of completeness, because adoption starts the listing by itself under
  // this policy.
  if (facts.policy.auto_task_generation) return `这个方案采用后自动上架到 1 家店铺。${hint}。`;
  if (canComplete) return '方案已经齐全。采用后会固定这一版内容，接着选择店铺并上架。';
  if (canCreateTask) return '图片还没有完成。可以先新建上架任务，填好店铺和价格，图片验收后再发布。';
  return '系统将按当前资料继续处理；需要人工核对时集中提示。';
}
