/*
 * Asks the seller whether the product's category demands a certificate, and writes the answer into
 * the product as its `qualification`. `isQualificationOpen` decides from the job whether there is
 * anything to ask. The question itself has two steps, held in local state, and both lead to
 * `answer`. As soon as the job has a status other than `unknown`, the check fails and the question
 * is gone.
 */
import { Alert, Input } from 'antd';
import { useState } from 'react';
import { categoryNames } from '../../../contract/drafts.ts';
import type { ProductData, Qualification } from '../../../contract/preparation.ts';
import { ActionButton, changeAround } from '../../kit/actions/index.ts';
import type { Editor } from '../plan-editor/editor.ts';

/**
 * Nobody has said yet whether the category demands certificates. Images are made for the answer. Without a category, there is
 * none.
 */
export function isQualificationOpen({ job, state }: Editor): boolean {
  const { qualification, platform_qualification: found } = job.preparation;
  const isKnown = qualification && qualification.status !== 'unknown';
  const hasCategory = categoryNames(job.form).every(Boolean);
  // A `clear` finding closes the question without the seller. Any other finding, or none, leaves
  // it open.
  return hasCategory && !isKnown && found?.status !== 'clear' && state.editable;
}

export function QualificationQuestion({ editor }: { editor: Editor }) {
  // The key ties the local state to one product. Without it, a kind typed for one job would still
  // stand in the field when another job is shown.
  return isQualificationOpen(editor) ? <Question key={editor.job.id} {...editor} /> : null;
}

function Question({ product }: Pick<Editor, 'product'>) {
  // Choosing 需要资质 only turns this on and stores nothing. 返回 turns it off again, and `kind` keeps
  // what was typed.
  const [isNeeded, setNeeded] = useState(false);
  const [kind, setKind] = useState('');
  const answer = (button: Element, qualification: Qualification) =>
    changeAround(button, () => product.editData((): ProductData => ({ qualification })));
  // Both ways of saving use the trimmed text. Blanks alone give an empty name: the button is
  // disabled then, and Enter does nothing.
  const name = kind.trim();
  if (isNeeded)
    return (
      <Alert
        className="alert-line"
        type="warning"
        showIcon
        title="需要哪种资质？"
        description="证书图片可以在上架时添加。"
        action={
          <div className="controls">
            <Input
              size="small"
              aria-label="需要哪种资质"
              placeholder="如：质检报告"
              autoFocus
              value={kind}
              onChange={({ target }) => setKind(target.value)}
              onPressEnter={({ currentTarget }) =>
                name && answer(currentTarget, { status: 'required', source: name })
              }
            />
            <ActionButton
              size="small"
              icon={null}
              disabled={!name}
              disabledReason="请先填写需要哪种资质"
              onClick={({ currentTarget }) => answer(currentTarget, { status: 'required', source: name })}
            >
              保存
            </ActionButton>
            <ActionButton
              size="small"
              icon={null}
              onClick={({ currentTarget }) => changeAround(currentTarget, () => setNeeded(false))}
            >
              返回
            </ActionButton>
          </div>
        }
      />
    );
  return (
    <Alert
      className="alert-line"
      type="warning"
      showIcon
      title="这个类目需要资质吗？"
      description="证书和图片一起交给店铺，所以要先确认。"
      action={
        <div className="controls">
          <ActionButton
            size="small"
            onClick={({ currentTarget }) =>
              answer(currentTarget, { status: 'not_applicable', source: '卖家在商品图片中确认' })
            }
          >
            不需要资质
          </ActionButton>
          <ActionButton size="small" onClick={() => setNeeded(true)}>
            需要资质
          </ActionButton>
        </div>
      }
    />
  );
}
