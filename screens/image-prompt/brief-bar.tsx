import { CopyOutlined, EyeOutlined, FileTextOutlined, FolderOpenOutlined } from '@ant-design/icons';
import { ClosedReasonContext, RunButton } from '../kit/actions/index.ts';
import { refusedTextAtCursor, useIsTyping } from '../kit/unsaved-texts.ts';
import { OutcomeLine } from '../plan/outcome-line.tsx';
import { useOpenBrief, useOpenBriefPart } from './open-brief-context.ts';

interface Props {
  /** Why the brief stays as it is. Empty when it can be changed. */
  closed: string;
  /** Why nothing can be done until the product has changed. */
  changing: string;
  hasInstruction: boolean;
  /** Called when there is a new instruction. */
  whenMade(): void;
}

const MAIN = { type: 'primary', uiRole: 'primary' } as const;

/** At the lower edge, always in sight: what can be done with the brief, and how the last of it has ended. */
export function BriefBar({ closed, changing, hasInstruction, whenMade }: Props) {
  const brief = useOpenBrief();
  const work = useOpenBriefPart(state => state.work);
  const outcome = useOpenBriefPart(state => state.outcome);
  // What is being typed isn't in the instruction.
  const isReady = !useIsTyping() && hasInstruction;
  const waitsFor = changing || (work && `${work}，请稍候`);
  const disabled = waitsFor !== '';
  const ofInstruction = {
    disabled: disabled || !isReady,
    ...(!isReady && !waitsFor && { disabledReason: '先生成指令' }),
  };
  const preview = async () => {
    if (await brief.preview()) whenMade();
    // A refused text has the cursor already.
    else if (!refusedTextAtCursor()) showLacking();
  };
  return (
    <footer className="image-brief-bar">
      <OutcomeLine outcome={outcome}>
        {outcome?.paths?.map(path => (
          <div key={path}>{path}</div>
        ))}
      </OutcomeLine>
      <div className="controls">
        <ClosedReasonContext value={waitsFor || closed}>
          <RunButton icon={null} disabled={disabled || closed !== ''} run={brief.save}>
            保存
          </RunButton>
          <RunButton icon={<EyeOutlined />} disabled={disabled} {...(!isReady && MAIN)} run={preview}>
            生成并预览指令
          </RunButton>
          <RunButton icon={<CopyOutlined />} {...ofInstruction} run={brief.copy}>
            复制指令
          </RunButton>
          <RunButton icon={<FileTextOutlined />} {...ofInstruction} run={brief.exportDocument}>
            导出文档
          </RunButton>
          <RunButton
            icon={<FolderOpenOutlined />}
            {...ofInstruction}
            {...(isReady && MAIN)}
            run={brief.exportFolder}
          >
            导出资料包
          </RunButton>
        </ClosedReasonContext>
      </div>
    </footer>
  );
}

/** What is missing can be far above the buttons. */
function showLacking(): void {
  document.querySelector<HTMLElement>('.image-brief-fold:has([data-lacking="true"])')?.focus();
}
