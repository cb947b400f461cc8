/*
 * Lets the seller settle the title of a plan by typing it, restoring the original or asking a
 * model for another. Edits are kept as unsaved input under final_title and are sent to the plan by
 * a separate save, together with where the text came from. The save row is given a problem unless
 * the title has exactly the set length and differs from that of the plan. Once the plan is
 * adopted, that row and its buttons are gone.
 */
import { Input } from 'antd';
import { useState } from 'react';
import { TITLE_LENGTH } from '../../../../contract/limits.ts';
import type { ProductPlan, TitleSource } from '../../../../contract/products/plan.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { untilLeft } from '../../open-product/until-left.ts';
import type { Editor } from '../editor.ts';
import { SaveRow } from '../save-row.tsx';
import { shownPlan } from '../shown-plan.ts';
import { keep } from '../unsaved.ts';
import { FIELDS } from '../where-to-settle.ts';

/** The title under which the product is listed. It is settled before the plan is adopted. */
export function FinalTitle({ editor, plan }: { editor: Editor; plan: ProductPlan }) {
  const { product, job, facts, editable } = editor;
  const { original_title, ai_suggested_title } = plan.title_decision ?? {};
  // Travels with the title when it is saved. Restoring the original sets 'restore_original', and
  // typing afterwards sets it back to 'manual'.
  const [source, setSource] = useState<TitleSource>('manual');
  const change = (title: string, from: TitleSource) => {
    setSource(from);
    keep(product, 'final_title', title, plan.title);
  };
  const typed = useTypedText({ value: facts.title, send: text => change(text, 'manual'), pauseMs: 300 });
  // Spreading counts code points instead of UTF-16 units: '😀杯' counts as 2 here, though its length
  // property is 3.
  const length = [...typed.value].length;
  const isFinal = length === TITLE_LENGTH;
  // The length is judged first, so an unchanged title of the wrong length is told about its length
  // and not about the missing change.
  const problem = isFinal
    ? typed.value === plan.title
      ? '标题没有改动'
      : ''
    : `标题要正好 ${TITLE_LENGTH} 个字`;
  return (
    <Card title="最终标题">
      <dl className="plan-editor-facts">
        <dt>原标题</dt>
        <dd>{original_title || job.preparation.name || '—'}</dd>
        <dt>AI建议</dt>
        <dd>{ai_suggested_title || '还没有生成'}</dd>
      </dl>
      <Input {...typed} id={FIELDS.title} aria-label="最终标题" maxLength={60} disabled={!editable} />
      <p className="hint" data-warning={!isFinal || undefined}>
        标题要正好 {TITLE_LENGTH} 个字，现在 {length} 个字。{facts.isAdopted && '方案已采用。'}
      </p>
      {!facts.isAdopted && (
        <SaveRow
          editor={editor}
          inputs={['final_title']}
          label="保存标题"
          problem={problem}
          isEdited={facts.title !== plan.title}
          save={() => saveTitle(product, typed.value, source)}
        >
          <RunButton disabled={!editable} run={() => untilLeft(product, () => proposeTitle(product))}>
            {ai_suggested_title ? '重新生成AI标题' : 'AI生成标题'}
          </RunButton>
          <ActionButton
            disabled={!editable || !original_title}
            disabledReason={original_title ? undefined : '没有原标题'}
            onClick={() => change(original_title ?? '', 'restore_original')}
          >
            恢复原标题
          </ActionButton>
        </SaveRow>
      )}
    </Card>
  );
}

/** Since the program was started. */
let titleRequests = 0;
const TITLE_WISH = '根据已确认商品事实重新拟一个30字标题';

/** Asks a model for another title. The same request would get the same one again. */
function proposeTitle(product: OpenProduct) {
  // Raised before the text is built, so the first request ends in 第1次 and the next in 第2次, even
  // for the same wish.
  titleRequests += 1;
  // A wish of spaces alone trims to nothing and gives way to the standard one.
  const wish = product.state().unsaved.instruction?.trim() || TITLE_WISH;
  return product.act(
    'sop.preparation_plan_generate',
    { scope: 'title', content: `${wish}；标题建议第${titleRequests}次` },
    { place: 'final_title', work: '正在生成标题', saves: ['final_title'] },
  );
}

function saveTitle(product: OpenProduct, title: string, source: TitleSource) {
  return product.act(
    'sop.preparation_plan_title_set',
    { title, source },
    {
      place: 'final_title',
      saves: ['final_title'],
      // Compares without outer spaces, so a title typed as ' A ' counts as stored once the plan
      // shows 'A'.
      isStored: job => shownPlan(job).plan?.title === title.trim(),
    },
  );
}
