/*
 * Lets the seller edit a product's attributes and save them in one go. The draft lives in the open
 * product's unsaved input as a pair: `edited` is what the seller has now, `before` is what was
 * stored when they began. Comparing `before` with what is stored now reveals a change made
 * elsewhere, which blocks saving until the seller chooses a version. `change` writes the draft,
 * `save` sends it and works out what remains, and `Conflict` settles a clash.
 */
import { SaveOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useCallback, useEffect, useState } from 'react';
import { AttributePanel } from '../../../builder/attributes/index.ts';
import { type ChangeForm, patchedForm } from '../../../builder/draft-editor/index.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/merge-changes.ts';
import { Card } from '../../../kit/page/index.ts';
import { SAVE_LIMIT } from '../../../kit/time-limit.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { settleTyping } from '../../../kit/unsaved-texts.ts';
import type { OpenProduct, Outcome, PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { knownProperties } from './facts-card.tsx';

/**
 * The key under which this card's outcomes are told and looked up again, apart from those of other
 * places on the page.
 */
const PLACE = 'basic.attributes';
const SAVED = { kind: 'success', text: '商品属性已保存' } as const;

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** The attributes are saved together. Until then, the seller's edits stay with the open product. */
export function AttributesCard({ product, state, job }: Props) {
  const { editable, unsaved, outcomes } = state;
  const { attributes: stored = [] } = job.form;
  const { attributes: draft } = unsaved;
  const [saving, setSaving] = useState(false);
  // While they are saved, a read can show them before the answer comes.
  const isChanged = !saving && draft !== undefined && !same(draft.before, stored);
  // The answer to a save was lost, and a later read shows that it was stored.
  const isStored = isChanged && same(draft.edited, stored);
  // Say the draft began at A and the seller made it B. If B is stored now, the save did arrive; if
  // C is stored, the draft is outdated; if A is still stored, it is merely unsaved.
  const isOutdated = isChanged && !isStored;
  useEffect(() => {
    if (!isStored) return;
    // Removing the draft also ends `isStored`, so the effect doesn't repeat itself.
    product.keepInput({ attributes: undefined });
    product.tell(PLACE, SAVED);
  }, [product, isStored]);
  const change: ChangeForm = useCallback(
    patch => {
      // Read from the product and not from the render, so that a second edit before the next
      // render builds on the first, and the callback stays the same for the panel.
      const { job, unsaved } = product.state();
      if (!job) return;
      const { attributes: stored = [] } = job.form;
      // The first edit fixes `before` at what is stored. Later edits keep it, or a change made
      // elsewhere would go unnoticed.
      const { before, edited } = unsaved.attributes ?? { before: stored, edited: stored };
      const { attributes: next = [] } = patchedForm({ ...job.form, attributes: edited }, patch);
      // An edit that returns to the starting point removes the draft, so nothing is left to save.
      product.keepInput({ attributes: same(next, before) ? undefined : { edited: next, before } });
      // The last outcome, such as 商品属性已保存, no longer fits once something has been edited.
      product.tell(PLACE, null);
    },
    [product],
  );
  return (
    <Card
      title="商品属性"
      note={draft && <Status saving={saving} isOutdated={isOutdated} outcome={outcomes[PLACE]} />}
    >
      <AttributePanel
        mode="productPlan"
        item={{
          ...job,
          form: { ...job.form, attributes: draft?.edited ?? stored },
          source_attributes: knownProperties(job),
        }}
        editable={editable}
        change={change}
        persistedSignature={JSON.stringify(stored)}
      />
      {isOutdated && <Conflict product={product} />}
      <div className="controls">
        <RunButton
          icon={<SaveOutlined />}
          uiRole={draft ? 'functional' : 'normal'}
          disabled={!editable || isOutdated}
          disabledReason={isOutdated ? '请先选择保留哪一份属性' : undefined}
          run={() => {
            // Set before the save begins, because `save` at once changes `before` to values that
            // aren't stored yet, which would look like a conflict.
            setSaving(true);
            return save(product).finally(() => setSaving(false));
          }}
        >
          保存商品属性
        </RunButton>
        <OutcomeLine outcome={outcomes[PLACE]} />
      </div>
    </Card>
  );
}

interface StatusProps {
  saving: boolean;
  isOutdated: boolean;
  outcome?: Outcome;
}

function Status({ saving, isOutdated, outcome }: StatusProps) {
  // Saving comes first, then the conflict, so an earlier failure shows only when neither applies.
  if (saving) return <StatusTag status="保存中…" />;
  if (isOutdated) return <StatusTag status="版本冲突" kind="warning" />;
  return <StatusTag status={outcome?.kind === 'error' ? '保存失败' : '未保存'} />;
}

/** Somebody else has changed the attributes since the seller began. */
function Conflict({ product }: { product: OpenProduct }) {
  const keep = () => {
    const { job, unsaved } = product.state();
    // Takes what is stored now as the new starting point and leaves the edits alone. The conflict
    // is gone, and the next save replaces the other version with the seller's.
    if (unsaved.attributes)
      product.keepInput({ attributes: { ...unsaved.attributes, before: job?.form.attributes ?? [] } });
  };
  const drop = () => {
    // Without a draft, the card falls back to the stored attributes.
    product.keepInput({ attributes: undefined });
    product.tell(PLACE, { kind: 'success', text: '已重新读取商品属性' });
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

async function save(product: OpenProduct): Promise<void> {
  // Has to run before the draft is read, so that input it settles is part of what is sent.
  settleTyping();
  const { attributes: draft } = product.state().unsaved;
  if (!draft) return product.tell(PLACE, { kind: 'success', text: '没有需要保存的修改' });
  const { edited: sent } = draft;
  // So the seller can also take a change back while it is being saved.
  product.keepInput({ attributes: { edited: sent, before: sent } });
  const answer = await product.act(
    'sop.preparation_attributes_save',
    { attributes: sent },
    { place: PLACE, saves: ['attributes'], limit: SAVE_LIMIT },
  );
  // Read again, since the seller may have edited and a poll may have brought new data during the
  // wait.
  const { job, unsaved } = product.state();
  const { attributes: stored = [] } = job?.form ?? {};
  // Sometimes only the answer is lost.
  const isSaved = answer !== undefined || same(stored, sent);
  // After a failure the old `before` returns, so that a change made elsewhere is still noticed.
  const before = isSaved ? stored : draft.before;
  // Without a draft, a failed save puts back what was sent, so the seller's work isn't lost.
  const { edited } = unsaved.attributes ?? { edited: isSaved ? stored : sent };
  // Say A was stored, B was sent, and the seller went back to A meanwhile. If B was saved, A
  // remains as an unsaved draft against B; if not, A equals `before` and the draft goes.
  product.keepInput({ attributes: same(edited, before) ? undefined : { edited, before } });
  if (isSaved) product.tell(PLACE, SAVED);
}
