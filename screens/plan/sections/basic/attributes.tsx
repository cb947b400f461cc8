/*
 * Shows the product's attributes for editing and keeps the edits as a draft in the open product,
 * so they survive unmounting. A draft holds the edited list and the list it began from; comparing
 * both with the stored list tells whether it is unsaved, already stored or in conflict. Edits pass
 * through change into product.keepInput, and the button hands the draft to saveAttributes. Results
 * are told under ATTRIBUTES_PLACE and come back through the outcomes in the state. While there is
 * a conflict, saving is blocked until the seller picks one of the two lists.
 */
import { SaveOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useCallback, useEffect, useMemo } from 'react';
import type { AttributeDefinition } from '../../../../contract/listings/category-rules.ts';
import { categoryNames, type DraftAttribute } from '../../../../contract/listings/drafts.ts';
import { knownProperties } from '../../../../contract/products/attributes-from-facts.ts';
import { PlanAttributes } from '../../../builder/attributes/index.ts';
import { type ChangeForm, patchedForm } from '../../../builder/draft-editor/index.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/merge-changes.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { readCategoryRules } from '../../category-rules.ts';
import type { OpenProduct, Outcome, PlannedJob, ProductState } from '../../open-product/index.ts';
import { ATTRIBUTES_PLACE, ATTRIBUTES_SAVED, saveAttributes } from '../../open-product/save-attributes.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { factsFilled, isFromFact } from './attributes-from-facts.ts';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** The attributes are saved together. Until then, the seller's edits stay with the open product. */
export function Attributes({ product, state, job }: Props) {
  const { editable, unsaved, outcomes } = state;
  // Missing attributes count as an empty list, so the comparisons below need no case for
  // undefined.
  const { attributes: stored = [] } = job.form;
  const { attributes: draft } = unsaved;
  const isSaving = draft?.isSaving === true;
  // True when the stored list is no longer the one the draft began from, for example begun at 玻璃
  // and now 塑料. It stays false during a save, because a read may already return the very value
  // that is being saved.
  const isChanged = draft !== undefined && !isSaving && !same(draft.before, stored);
  // The answer to a save was lost, and a later read shows that it was stored.
  const isStored = isChanged && same(draft.edited, stored);
  const isOutdated = isChanged && !isStored;
  // Both calls change the product's state, so they belong in an effect and not in rendering.
  // Dropping the draft makes isStored false again, which ends it.
  useEffect(() => {
    if (!isStored) return;
    product.keepInput({ attributes: undefined });
    product.tell(ATTRIBUTES_PLACE, ATTRIBUTES_SAVED);
  }, [product, isStored]);
  const change: ChangeForm = useCallback(
    patch => {
      // Reads the state at the time of the edit, not of the last render. The callback can thus
      // stay the same between renders, and quick edits build on each other.
      const { job, unsaved } = product.state();
      if (!job) return;
      const { attributes: stored = [] } = job.form;
      // The first edit starts a draft with both lists equal to the stored one. Later edits replace
      // only the edited list and carry along the rest, such as isSaving.
      const { edited, ...draft } = unsaved.attributes ?? { edited: stored, before: stored };
      // The patch is applied to a form with the edited attributes, and only the attributes are
      // taken from the result. Other fields that a patch changes don't enter the draft.
      const { attributes: next = [] } = patchedForm({ ...job.form, attributes: edited }, patch);
      // An edit that leads back to the starting list removes the draft: 玻璃 to 陶瓷 to 玻璃 leaves
      // nothing to save.
      product.keepInput({ attributes: same(next, draft.before) ? undefined : { ...draft, edited: next } });
      // Clears the result of an earlier save, which says nothing about the new edit. After a
      // failure, the status thus goes from 保存失败 back to 未保存.
      product.tell(ATTRIBUTES_PLACE, null);
    },
    [product],
  );
  const known = useMemo(() => knownProperties(job), [job]);
  const originOf = useCallback(
    (attribute: DraftAttribute, definition?: AttributeDefinition) => {
      const fact = known.find(({ name }) => name === attribute.name);
      if (!fact) return undefined;
      if (fact.value === attribute.value) return '来自商品事实';
      // The marketplace takes only its own options, and the one that was meant is a guess.
      if (isFromFact(job, attribute, definition)) return '按商品事实选的，不对请改';
      // Texts and images say what the fact says.
      return '和商品事实不同';
    },
    [job, known],
  );
  const outcome = outcomes[ATTRIBUTES_PLACE];
  // Falls back only when there is no draft. A draft from which the seller removed all attributes
  // is an empty list and is shown as such.
  const attributes = draft?.edited ?? stored;
  // The category decides what is asked.
  if (attributes.length === 0 && !categoryNames(job.form).every(Boolean)) return null;
  return (
    <>
      <PlanAttributes
        item={{
          ...job,
          form: { ...job.form, attributes },
          source_attributes: known,
        }}
        editable={editable}
        change={change}
        originOf={originOf}
        onReload={() => {
          // A failed read is swallowed here, so it causes no unhandled rejection. The facts are
          // filled in without waiting for it.
          readCategoryRules(product.id, categoryNames(job.form)).catch(() => {});
          void factsFilled(product);
        }}
        actions={
          <div className="controls">
            {draft && <Status saving={isSaving} isOutdated={isOutdated} outcome={outcome} />}
            {/* A line of its own would move what comes below. */}
            <span role="status" title={outcome?.text}>
              {!draft && outcome?.kind === 'success' && <StatusTag status="已保存" kind="success" />}
            </span>
            <RunButton
              size="small"
              icon={<SaveOutlined />}
              disabled={!editable || isOutdated}
              disabledReason={isOutdated ? '请先选择保留哪一份属性' : undefined}
              run={() => saveAttributes(product)}
            >
              保存商品属性
            </RunButton>
          </div>
        }
      />
      {isOutdated && <Conflict product={product} />}
      {outcome?.kind !== 'success' && <OutcomeLine outcome={outcome} />}
    </>
  );
}

interface StatusProps {
  saving: boolean;
  isOutdated: boolean;
  outcome?: Outcome;
}

function Status({ saving, isOutdated, outcome }: StatusProps) {
  if (saving) return <StatusTag status="保存中…" />;
  if (isOutdated) return <StatusTag status="版本冲突" kind="warning" />;
  // Reached only with a draft that is neither being saved nor in conflict. A failed save leaves
  // its draft in place, so the error shows until the next edit clears it.
  return <StatusTag status={outcome?.kind === 'error' ? '保存失败' : '未保存'} />;
}

/** Somebody else has changed the attributes since the seller began. */
function Conflict({ product }: { product: OpenProduct }) {
  // Makes the list stored now the draft's new starting point and leaves the edits alone. With 塑料
  // stored and 陶瓷 edited, the conflict ends and saving is possible again, while another change
  // elsewhere would raise it anew.
  const keep = () => {
    const { job, unsaved } = product.state();
    if (unsaved.attributes)
      product.keepInput({ attributes: { ...unsaved.attributes, before: job?.form.attributes ?? [] } });
  };
  const drop = () => {
    // Without a draft, the section falls back to the stored list that the job already holds.
    product.keepInput({ attributes: undefined });
    // Being a success without a draft, this shows as the 已保存 tag with the text as its title.
    product.tell(ATTRIBUTES_PLACE, { kind: 'success', text: '已重新读取商品属性' });
  };
  return (
    <Alert
      className="alert-line"
      type="warning"
      showIcon
      title="商品属性在别处有改动"
      description="你的修改还没有保存。"
      action={
        <div className="controls">
          <ActionButton size="small" onClick={keep}>
            保留我的修改
          </ActionButton>
          <ActionButton size="small" onClick={drop}>
            重新读取
          </ActionButton>
        </div>
      }
    />
  );
}
