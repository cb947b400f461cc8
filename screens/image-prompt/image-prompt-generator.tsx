import { Alert } from 'antd';
import { type ReactNode, useState } from 'react';
import { type ImagePromptPreview, imagePromptModeLabels } from '../../contract/images/image-prompt-form.ts';
import { changeAround, RunButton } from '../kit/actions/index.ts';
import { Card } from '../kit/page/index.ts';
import { BriefBar } from './brief-bar.tsx';
import { ImageBriefForm } from './form/index.tsx';
import { FoldHead } from './form/section.tsx';
import { briefSummary } from './form/summaries.ts';
import { Instruction } from './instruction.tsx';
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
        <RunButton
          type="text"
          size="small"
          icon={null}
          disabled={isBusy}
          data-next-place="image-brief"
          run={open.back}
        >
          换一类图片
        </RunButton>
      }
    >
      {reason && <Alert className="alert-line" type="info" showIcon title={reason} />}
      {doubt && <Alert className="alert-line" type="warning" showIcon title={doubt} />}
      <div inert={isBusy}>
        {isOneLine && (
          <FoldHead
            title="制作要求"
            text={briefSummary(brief)}
            isOpen={false}
            onClick={({ currentTarget }) => changeAround(currentTarget, () => fold(false))}
          />
        )}
        {/* Its sections stay as the seller has left them. */}
        <div hidden={isOneLine}>
          <ImageBriefForm
            mode={mode}
            values={brief}
            change={open.change}
            local={draft ? { values: local, change: open.changeLocal } : undefined}
            locked={reason !== ''}
            materials={materials}
          />
        </div>
      </div>
      {preview && <Instruction preview={preview} />}
      <BriefBar
        closed={closed}
        changing={changing}
        hasInstruction={preview !== null}
        whenMade={() => fold(true)}
      />
    </Card>
  );
}
