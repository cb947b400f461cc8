/*
 * Lets the seller choose between finishing the listing by hand, in several stores, and having its
 * task created after adoption, for one store. Choices about the way of publishing go through
 * choosePolicy as a whole new policy, while stores and date are edited in the draft's form. The
 * chosen way decides which group of fields is rendered. The automatic way also asks where the
 * images come from and, if they are made by a channel, which one. The outcome of saving is read
 * back from the editor's state and shown below the fields.
 */
import { KeyOutlined } from '@ant-design/icons';
import { Radio, Select } from 'antd';
import { type ReactNode, useState } from 'react';
import { areAllDrawn, areOnlyPartsPainted } from '../../../../contract/images/drawn-images.ts';
import { plannedImages } from '../../../../contract/images/plan-draft.ts';
import { MOST_PUBLISHING_RETRIES } from '../../../../contract/limits.ts';
import { type DraftForm, targetStores } from '../../../../contract/listings/drafts.ts';
import type { ExecutionPolicy } from '../../../../contract/products/plan.ts';
import { storeEnabled, storeLabel } from '../../../../contract/stores.ts';
import { inStores } from '../../../builder/store-prices-and-stocks.ts';
import { publishDay } from '../../../builder/usual-stores-and-day.ts';
import { ImageChannelDialog } from '../../../image-channels/index.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { DateField } from '../../../kit/date-field.tsx';
import { imageProfileOption } from '../../../kit/image-channels.ts';
import { Card } from '../../../kit/page/index.ts';
import { StoreSelect } from '../../../kit/store-select.tsx';
import { UnreadStoresNotice } from '../../../kit/unread-stores-notice.tsx';
import { useStores } from '../../../kit/use-stores.ts';
import { type ImageSource, imageSource } from '../../image-source.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { UnreadChannels } from '../../unread-channels.tsx';
import { readImageChannels, usualChannel } from '../../usable-channels.ts';
import { withImagesFrom } from '../choose-image-source.ts';
import type { Editor } from '../editor.ts';
import { choosePolicy, POLICY_PLACE, policyProblem, savePolicy } from '../publishing-settings.ts';
import { FIELDS } from '../where-to-settle.ts';

const PUBLISH_MODES = [
  { value: 'manual_review', label: '人工核对后发布' },
  { value: 'auto', label: '条件通过后自动发布' },
] as const;

/**
 * One more entry than the limit, because no retry at all is a choice too: a limit of 3 would give
 * 0, 1, 2 and 3.
 */
const ATTEMPTS = Array.from({ length: MOST_PUBLISHING_RETRIES + 1 }, (_, count) => ({
  value: count,
  label: `最多重试${count}次`,
}));

/** Who completes the listing once the plan is adopted. Each choice is saved at once. */
export function PublishingCard({ editor }: { editor: Editor }) {
  const { product, job, facts, state, channels, editable } = editor;
  const { policy } = facts;
  const isAutomatic = policy.auto_task_generation === true;
  // Going automatic has to settle the source of the images as well, while going back to manual may
  // have to remove it.
  const choose = (automatic: boolean) => {
    // Taken out of the policy here so that the others can be saved without them when the seller
    // goes back to manual.
    const { ai_image_generation: ai, image_profile_id, ...others } = policy;
    const next = { ...policy, auto_task_generation: automatic };
    const channel = usualChannel(job, channels);
    const source = imageSource(job);
    // Images can't be made without a channel, so a listing set to "made" falls back to the
    // seller's photos when there is no usual channel. Other sources stay as they are.
    if (automatic)
      return choosePolicy(
        product,
        withImagesFrom(source === 'made' && !channel ? 'photos' : source, next, channel),
      );
    // The seller orders the images on the page of the listing.
    return choosePolicy(product, ai ? { ...others, auto_task_generation: false } : next);
  };
  // A changed policy that has no problem is waiting to be saved. Without an outcome the note says
  // that saving is under way; with one it says that saving failed, and the button to save again
  // appears.
  const isUnsaved = facts.isPolicyChanged && !policyProblem(policy);
  const outcome = state.outcomes[POLICY_PLACE];
  return (
    <Card title="上架方式" note={isUnsaved ? (outcome ? '没有保存' : '正在保存…') : '已保存'}>
      <Radio.Group
        className="plan-editor-choices"
        aria-label="上架方式"
        disabled={!editable}
        value={isAutomatic}
        onChange={({ target }) => void choose(target.value)}
      >
        <Radio value={false}>
          到商品填写页核对后发布
          <small>可以同时上架到多家店铺，各店价格在那里定</small>
        </Radio>
        <Radio value>
          采用后自动建好任务
          <small>只上架到 1 家店铺</small>
        </Radio>
      </Radio.Group>
      {isAutomatic ? <ForOneStore editor={editor} /> : <ForSeveralStores editor={editor} />}
      <OutcomeLine outcome={outcome} />
      {isUnsaved && outcome && (
        <RunButton size="small" uiRole="functional" run={() => savePolicy(product)}>
          再保存一次
        </RunButton>
      )}
    </Card>
  );
}

/** The seller can leave them to the page of the listing. The styles of stores and the names of specs need them here. */
function ForSeveralStores({ editor: { product, job, editable, navigate } }: { editor: Editor }) {
  // Both groups of fields use the same ids for stores. That works because one group is rendered at
  // a time, and it lets a link to the field find it in either.
  const { options, reads } = useStoreOptions(job.form);
  return (
    <>
      <Field name="目标店铺" id={FIELDS.stores}>
        <StoreSelect
          id={FIELDS.stores}
          label="目标店铺"
          placeholder="可以到商品填写页再选"
          disabled={!editable}
          options={options}
          value={targetStores(job.form)}
          change={ids => chooseStores(product, ids)}
        />
      </Field>
      <UnreadStoresNotice {...reads} navigate={navigate} />
    </>
  );
}

/** A store that was disabled later stays in sight while it is chosen. */
function useStoreOptions(form: DraftForm) {
  // Until the stores are read the list is empty, and what remains of the result tells the notice
  // below the fields about the reading.
  const { stores = [], ...reads } = useStores();
  const chosen = targetStores(form);
  // Dropping a chosen store from the options would leave the select with a bare id instead of a
  // label. Once the seller takes a disabled store out of the choice, it can't be picked again.
  const options = stores
    .filter(store => storeEnabled(store) || chosen.includes(store.record_id))
    .map(store => ({ value: store.record_id, label: storeLabel(store) }));
  return { options, reads };
}

/**
 * Both ways of listing choose their stores through here, so that the publish date is worked out
 * anew with each choice. Editing the stores elsewhere in this card would skip that.
 */
function chooseStores(product: OpenProduct, ids: string[]): void {
  product.editForm(inStores(ids));
  // An updater, so that the date comes from the form it is handed and not from an earlier render.
  product.editForm(({ publish_date }) => ({ publish_date: publishDay({ publish_date }) }));
}

function ForOneStore({ editor }: { editor: Editor }) {
  const { product, job, facts, channels, editable, navigate } = editor;
  const { policy } = facts;
  const { form } = job;
  const { options, reads } = useStoreOptions(form);
  // The select shows a store when exactly one is chosen. With two chosen for the manual way it
  // looks empty, and picking one replaces both, since chooseStores gets a list of a single id.
  const chosenStores = targetStores(form);
  // The patch is laid over the policy one level deep: a new retry_policy replaces the old one as a
  // whole, and fields that the patch doesn't name keep their values.
  const change = (patch: Partial<ExecutionPolicy>) => void choosePolicy(product, { ...policy, ...patch });
  return (
    <>
      <div className="plan-editor-fields">
        <Field name="目标店铺" id={FIELDS.stores}>
          <Select
            id={FIELDS.stores}
            placeholder="选择 1 家店铺"
            disabled={!editable}
            options={options}
            value={chosenStores.length === 1 ? chosenStores[0] : undefined}
            onChange={id => chooseStores(product, [id])}
          />
        </Field>
        <ImageFields editor={editor} />
        <Field name="发布方式" id="plan-publish-mode">
          <Select
            id="plan-publish-mode"
            disabled={!editable}
            options={[...PUBLISH_MODES]}
            value={policy.publish_mode}
            onChange={publish_mode => change({ publish_mode })}
          />
        </Field>
        <Field name="失败重试次数" id="plan-attempts">
          <Select
            id="plan-attempts"
            disabled={!editable}
            options={ATTEMPTS}
            value={policy.retry_policy?.max_attempts}
            onChange={max_attempts => change({ retry_policy: { max_attempts } })}
          />
        </Field>
        <Field name="发布日期" id={FIELDS.date}>
          <DateField
            id={FIELDS.date}
            label="发布日期"
            placeholder="今天"
            disabled={!editable}
            value={form.publish_date ?? ''}
            change={publish_date => product.editForm({ publish_date })}
          />
        </Field>
      </div>
      <p className="hint plan-editor-below">库存按已确认值冻结；异常暂停待人工核对。</p>
      <UnreadStoresNotice {...reads} navigate={navigate} />
      <UnreadChannels channels={channels} />
    </>
  );
}

/** Where the images come from, and who makes them. */
function ImageFields({ editor: { product, job, facts, channels, editable } }: { editor: Editor }) {
  const { policy } = facts;
  const [inDialog, openDialog] = useState(false);
  // Empty until the channels are read or when none can be used; the button for entering a key then
  // stands in for the select. A channel that the policy names but that isn't in this list shows as
  // not chosen.
  const { usable = [] } = channels;
  const makes = policy.ai_image_generation === true;
  const suite = plannedImages(job);
  // Images that are all drawn need no channel, so the field for it is left out even though their
  // source is "made".
  const isDrawn = areAllDrawn(suite);
  // Making images wins over photos when both are set, and neither means the images already in the
  // product. That last choice is offered while it is the current one, so after a switch to photos
  // it is gone from the list.
  const source: ImageSource = makes ? 'made' : policy.uses_photos ? 'photos' : 'added';
  const chooseChannel = (image_profile_id: string) =>
    void choosePolicy(product, { ...policy, image_profile_id });
  return (
    <>
      <Field name="商品图片" id="plan-image-source">
        <Select
          id="plan-image-source"
          disabled={!editable}
          options={[
            { value: 'photos', label: '用自己的照片' },
            ...(source === 'added' ? [{ value: 'added', label: '用商品里的图片' }] : []),
            { value: 'made', label: isDrawn || areOnlyPartsPainted(suite) ? '在本机绘制图片' : 'AI制作图片' },
          ]}
          value={source}
          onChange={next =>
            void choosePolicy(product, withImagesFrom(next, policy, usualChannel(job, channels)))
          }
        />
      </Field>
      {makes && !isDrawn && (
        <Field name="图片渠道" id="plan-image-channel">
          {usable.length > 0 ? (
            <Select
              id="plan-image-channel"
              placeholder="选择本次图片渠道"
              disabled={!editable}
              options={usable.map(imageProfileOption)}
              value={usable.find(({ id }) => id === policy.image_profile_id)?.id}
              onChange={chooseChannel}
            />
          ) : (
            <ActionButton
              id="plan-image-channel"
              icon={<KeyOutlined />}
              disabled={!editable}
              onClick={() => openDialog(true)}
            >
              填写密钥
            </ActionButton>
          )}
        </Field>
      )}
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={(_, image_profile_id) => {
          // The policy takes the new channel first, and then the list is read again. The select
          // finds its value in that list, so without the second step the new channel would not
          // show as chosen.
          chooseChannel(image_profile_id);
          void readImageChannels();
        }}
      />
    </>
  );
}

/**
 * The id must be the same as that of the control inside, or a click on the label won't reach it.
 */
function Field({ name, id, children }: { name: string; id: string; children: ReactNode }) {
  return (
    <div className="plan-editor-field">
      <label htmlFor={id}>{name}</label>
      {children}
    </div>
  );
}
