/*
 * Lets the seller state whether a category needs a qualification, next to the facts of the draft
 * that they have to compare. The button opens a dialog, the dialog collects the choice and a
 * reason, and `answer` receives both as a status with its source. The choice lives in the dialog
 * until it is confirmed.
 */
import { Input, Radio } from 'antd';
import { useState } from 'react';
import { categoryNames } from '../../contract/listings/drafts.ts';
import type { Qualification } from '../../contract/products/preparation.ts';
import { storeLabel } from '../../contract/stores.ts';
import type { EditorState } from '../builder/draft-editor/index.ts';
import { ActionButton, ActionModal, useFocusAfter } from '../kit/actions/index.ts';
import { ACTIONS, type ListingActions } from './prepare-and-publish.ts';

interface Props {
  state: EditorState;
  answer: ListingActions['answer'];
}

/** For a store whose own page can't be read: the seller says what is there. */
export function StoreAnswer(props: Props) {
  // The dialog is mounted only while this is true, so a choice that was cancelled is gone when it
  // opens again.
  const [open, setOpen] = useState(false);
  return (
    <>
      <ActionButton size="small" icon={null} disabled={!props.state.editable} onClick={() => setOpen(true)}>
        {ACTIONS.answer}
      </ActionButton>
      {open && <AnswerDialog {...props} close={() => setOpen(false)} />}
    </>
  );
}

/**
 * 'unknown' can't be chosen: the seller's statement has to settle the question one way or the
 * other.
 */
type Need = Exclude<Qualification['status'], 'unknown'>;

function AnswerDialog({ state: { draft, stores }, answer, close }: Props & { close(): void }) {
  useFocusAfter();
  const [need, setNeed] = useState<Need>();
  const [reason, setReason] = useState('');
  // Without a draft the form is empty: no store is found by its id, and the spec names join to an
  // empty text.
  const form = draft?.form ?? {};
  const store = stores?.find(({ record_id }) => record_id === form.store_id);
  const facts = {
    店铺: storeLabel(store),
    类目: categoryNames(form).join(' / '),
    规格名称: [form.spec1, form.spec2].filter(Boolean).join('、'),
  };
  // 'not_applicable' is enough by itself. 'required' also needs a reason, and one made of blanks
  // leaves the button disabled.
  const isAnswered = need === 'not_applicable' || (need === 'required' && reason.trim() !== '');
  return (
    <ActionModal
      open
      title="自己确认店铺要求"
      okText="确认无误"
      cancelText="返回"
      okButtonProps={{ disabled: !isAnswered }}
      cancelButtonProps={{ autoFocus: true }}
      onOk={() => {
        // The button is disabled until a choice is made, so this test is there for the type. An
        // empty reason is replaced by a fixed sentence, so the source is never blank. The dialog
        // doesn't wait for the answer before it closes.
        if (need) void answer({ status: need, source: reason.trim() || '运营确认：类目不需要资质' });
        close();
      }}
      onCancel={close}
    >
      <div className="store-answer">
        <p>没能读到店铺后台。请在后台的“发布新商品”页核对：</p>
        <dl>
          {Object.entries(facts).map(([name, value]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
        <Radio.Group
          aria-label="这个类目是否需要资质"
          value={need}
          onChange={({ target }) => setNeed(target.value)}
          options={[
            { value: 'not_applicable', label: '不需要资质' },
            { value: 'required', label: '需要资质' },
          ]}
        />
        {need === 'required' && (
          <Input
            aria-label="需要哪种资质"
            placeholder="需要哪种资质，如：质检报告"
            value={reason}
            onChange={({ target }) => setReason(target.value)}
          />
        )}
      </div>
    </ActionModal>
  );
}
