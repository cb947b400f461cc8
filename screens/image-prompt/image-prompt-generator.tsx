import { DownOutlined } from '@ant-design/icons';
import { Alert, Input } from 'antd';
import { type ReactNode, useState } from 'react';
import {
  type ImagePromptPreview,
  imagePromptModeLabels,
  LONGEST_INSTRUCTION,
} from '../../contract/image-briefs.ts';
import { ClosedReasonContext, changeAround, RunButton } from '../kit/actions/index.ts';
import { Card } from '../kit/page/index.ts';
import { BriefBar } from './brief-bar.tsx';
import { ImageBriefForm } from './form/index.tsx';
import { Section } from './form/section.tsx';
import { briefSummary } from './form/summaries.ts';
import { useOpenBrief, useOpenBriefPart } from './open-brief-context.ts';

interface Props {
  /** Where the product's data come from. */
  note: string;
  /** Why the brief can't be changed any more. What it says can still be handed over. */
  closed?: string;
  /** Why nothing can be done for now, because the product is changing. */
  changing?: string;
  /** Why the instruction may tell what is no longer true. */
  doubt?: string;
  /** The instruction, as long as it tells what the brief and the product say. */
  preview: ImagePromptPreview | null;
  /** The photos, with the button that adds some. */
  materials: ReactNode;
}

/** A brief, the instruction that is made of it, and what can be done with that. */
export function ImagePromptGenerator({ note, closed = '', changing = '', doubt, preview, materials }: Props) {
  const open = useOpenBrief();
  const mode = useOpenBriefPart(state => state.mode);
  const brief = useOpenBriefPart(state => state.brief);
  const draft = useOpenBriefPart(state => state.draft);
  const local = useOpenBriefPart(state => state.local);
  const isBusy = useOpenBriefPart(state => state.work !== '');
  const [isFolded, fold] = useState(false);
  if (!mode || !brief) return null;
  const reason = closed || changing;
  // As soon as something has changed, the seller sees the whole brief again.
  const isOneLine = preview !== null && isFolded;
  return (
    <Card
      className="image-brief-card"
      title={imagePromptModeLabels[mode]}
      note={note}
      actions={
        <RunButton type="text" icon={null} disabled={isBusy} data-next-place="image-brief" run={open.back}>
          换一类图片
        </RunButton>
      }
    >
      {reason && <Alert className="alert-line" type="info" showIcon title={reason} />}
      {doubt && <Alert className="alert-line" type="warning" showIcon title={doubt} />}
      <div className="image-brief-sections" inert={isBusy}>
        {isOneLine && (
          <button
            type="button"
            className="image-brief-fold"
            aria-expanded={false}
            onClick={({ currentTarget }) => changeAround(currentTarget, () => fold(false))}
          >
            <strong>制作要求</strong>
            <span>{briefSummary(brief)}</span>
            <DownOutlined aria-hidden />
          </button>
        )}
        {/* Its sections stay as the seller has left them. */}
        <div hidden={isOneLine}>
          <ImageBriefForm
            mode={mode}
            values={brief}
            change={open.change}
            local={draft ? { values: local, change: open.changeLocal } : undefined}
            locked={reason !== ''}
            attachments={materials}
          />
        </div>
      </div>
      {preview && <Instruction preview={preview} />}
      <ClosedReasonContext value={reason}>
        <BriefBar
          isClosed={closed !== ''}
          isChanging={changing !== ''}
          hasInstruction={preview !== null}
          whenMade={() => fold(true)}
        />
      </ClosedReasonContext>
    </Card>
  );
}

function Instruction({ preview }: { preview: ImagePromptPreview }) {
  const { prompt, characters, material_count, warning, attachment_fields, tasks } = preview;
  return (
    <section className="image-instruction" aria-label="制作指令">
      <header>
        <h3>制作指令</h3>
        <span className="hint">
          {characters} / {LONGEST_INSTRUCTION} 字符（含空格和换行） · {material_count} 份原素材
        </span>
      </header>
      <Input.TextArea aria-label="指令内容" readOnly autoSize={{ minRows: 6, maxRows: 14 }} value={prompt} />
      <p className="hint" data-warning>
        {warning}
      </p>
      {attachment_fields.length > 0 && (
        <p className="hint" data-warning>
          长内容已完整放入附件：{attachment_fields.join('、')}。
        </p>
      )}
      <Section title="逐张要求" summary={{ text: '设计师会读到的全文，先看一遍再交出去' }} isFirst={false}>
        <Input.TextArea aria-label="逐张要求" readOnly autoSize value={tasks} />
      </Section>
      <p className="hint">
        这里只生成制作指令和资料包，不调用生图模型。指令检查通过不代表图片制作或图片验收完成。
      </p>
    </section>
  );
}
