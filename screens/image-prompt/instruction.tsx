/*
 * Shows a finished instruction: its text, its length against the limit, the warning that came with
 * it, and the requirements for each image. It computes nothing itself; the figures and texts come
 * from the preview it is given.
 */
import { Input } from 'antd';
import type { ImagePromptPreview } from '../../contract/images/image-prompt-form.ts';
import { LONGEST_INSTRUCTION } from '../../contract/limits.ts';
import { Section } from './form/section.tsx';

/** What was made of the brief, as somebody else will read it. */
export function Instruction({ preview }: { preview: ImagePromptPreview }) {
  // Both text areas are read-only, because copying and exporting work from the state of the open
  // brief. Something typed here would never reach them.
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
