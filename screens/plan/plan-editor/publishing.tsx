/*
 * Lets the seller choose who completes the listing, where its images come from and how it is
 * published. Each choice goes through `change`, which hands the whole edited policy and the saved
 * one to `keep`; the card then draws from `facts.policy`, so it holds no copy of its own. Nothing
 * is sent until the save row runs `savePolicy`. The two ways of listing offer different image
 * sources, so switching between them also rewrites `ai_image_generation`, which has three
 * meanings: true, false and undefined.
 */
import { KeyOutlined } from '@ant-design/icons';
import { Radio, Select } from 'antd';
import { type ReactNode, useState } from 'react';
import { NOT_OPEN_YET } from '../../../contract/phrases.ts';
import type { ExecutionPolicy } from '../../../contract/product-plan.ts';
import { ImageChannelDialog } from '../../images/channel-editor/index.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { imageProfileOption } from '../../kit/image-profiles.ts';
import { same } from '../../kit/merge-changes.ts';
import { Card, FailedNotice } from '../../kit/page/index.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import { readImageChannels } from '../image-source.ts';
import type { OpenProduct } from '../open-product/index.ts';
import type { Editor } from './editor.ts';
import { SaveRow } from './save-row.tsx';
import { DEFAULT_POLICY, savedPolicy } from './shown-plan.ts';
import { keep } from './unsaved.ts';

/**
 * `as const` keeps the values as literal types that fit `publish_mode`. The list is then readonly,
 * which is why the select gets a spread copy.
 */
const PUBLISH_MODES = [
  { value: 'manual_review', label: '人工核对后发布' },
  { value: 'auto', label: '条件通过后自动发布' },
] as const;

/**
 * Zero is a real choice here: the seller can rule out retries altogether.
 */
const ATTEMPTS = [0, 1, 2, 3].map(count => ({ value: count, label: `最多重试${count}次` }));

/** What happens once the plan is adopted: who completes the listing, and where its images come from. */
export function PublishingPart({ editor }: { editor: Editor }) {
  const { product, facts, editable } = editor;
  const { policy, record, isAdopted, isPolicyChanged } = facts;
  const { content: channels, failure, read } = useAnswer(product.id, () => readImageChannels(product.id));
  const [inDialog, openDialog] = useState(false);

  // A missing `auto_task_generation` counts as false. `ai` gets no default, because undefined is a
  // choice of its own: the images are left to a producer.
  const { auto_task_generation: isAutomatic = false, ai_image_generation: ai } = policy;
  // A failed read closes the AI option only while no channel list is known. It stays open while
  // the first read is still running, and also with an empty list; there the missing channel keeps
  // the save button off instead.
  const canMake = !failure || channels !== undefined;
  // Looked up in the list rather than taken from the policy, so an id that is no longer offered,
  // or a list that hasn't arrived, counts as no choice. The select then shows its placeholder.
  const chosen = channels?.find(({ id }) => id === policy.image_profile_id);
  const hasNoChoice = ai && !chosen;
  // Any text here disables the save button and is shown as the reason. Having nothing to save
  // comes first, so an unchanged policy never asks for a channel.
  const problem = isPolicyChanged ? (hasNoChoice ? '请选择图片渠道' : '') : '没有需要保存的改动';
  // The patch is spread last, so a key that is present with the value undefined still overwrites.
  // Choosing the producer passes `{ ai_image_generation: undefined }`, which turns a former true
  // into undefined and leaves the other fields alone. Without a saved policy, the default is the
  // one to compare with.
  const change = (patch: Partial<ExecutionPolicy>) =>
    keep(product, 'execution_policy', { ...policy, ...patch }, savedPolicy(record) ?? DEFAULT_POLICY);
  return (
    <Card
      title="上架与图片"
      note={
        isAdopted &&
        (isAutomatic ? '方案已采用，重新生成方案后才能再改' : '方案已采用，要改用自己的图片，请到商品填写页')
      }
    >
      <div className="plan-editor-form">
        <Choice
          name="上架方式"
          disabled={!editable}
          value={isAutomatic}
          change={automatic =>
            change(automatic ? inOneStore(policy, Boolean(channels?.length)) : inListingBuilder(policy))
          }
          options={[
            {
              value: false,
              label: '到商品填写页核对后发布',
              text: '可以同时上架到多家店铺，各店价格在那里定',
            },
            { value: true, label: '采用后自动建好任务', text: '只上架到 1 家店铺，采用前要通过全部检查' },
          ]}
        />
        <Choice
          name="商品图片"
          disabled={!editable}
          value={ai}
          change={ai_image_generation => change({ ai_image_generation })}
          options={[
            { value: false, label: '用自己的图片', text: '在商品填写页添加主图、详情图和SKU图' },
            isAutomatic
              ? {
                  value: true,
                  label: 'AI制作图片',
                  text: canMake ? '采用后按图片规划制作，逐张验收' : failure,
                  disabled: !canMake,
                }
              : {
                  value: undefined,
                  label: '交给制图方',
                  text: '在商品填写页安排制作，制图方做好后逐张验收',
                },
          ]}
        />
        {isAutomatic && ai && (
          <>
            <label htmlFor="plan-image-channel">图片渠道</label>
            <div className="controls">
              <Select
                id="plan-image-channel"
                placeholder="选择本次图片渠道"
                notFoundContent="还没有可用的图片渠道"
                disabled={!editable}
                options={channels?.map(imageProfileOption)}
                value={chosen?.id}
                onChange={image_profile_id => change({ image_profile_id })}
              />
              <ActionButton icon={<KeyOutlined />} disabled={!editable} onClick={() => openDialog(true)}>
                填写密钥
              </ActionButton>
            </div>
          </>
        )}
        {isAutomatic && (
          <>
            <label htmlFor="plan-publish-mode">发布方式</label>
            <Select
              id="plan-publish-mode"
              disabled={!editable}
              options={[...PUBLISH_MODES]}
              value={policy.publish_mode}
              onChange={publish_mode => change({ publish_mode })}
            />
            <label htmlFor="plan-attempts">失败重试次数</label>
            <Select
              id="plan-attempts"
              disabled={!editable}
              options={ATTEMPTS}
              value={policy.retry_policy?.max_attempts}
              onChange={max_attempts => change({ retry_policy: { max_attempts } })}
            />
          </>
        )}
      </div>
      {isAutomatic && (
        <p className="hint">
          库存按已确认值冻结；异常暂停待人工核对。发布方式和重试次数随方案保存，任务现在仍由你启动。
        </p>
      )}
      {failure && !failure.includes(NOT_OPEN_YET) && (
        <FailedNotice inForm title="图片渠道没有读取成功" reason={failure} retry={read} />
      )}
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={(_, image_profile_id) => {
          // The new channel is chosen at once, but `chosen` finds it only when the list contains
          // it. Hence the second read; until it brings the new id, the policy can't be saved.
          change({ image_profile_id });
          read();
        }}
      />
      {!isAdopted && (
        <SaveRow
          editor={editor}
          inputs={['execution_policy']}
          label="保存设置"
          problem={problem}
          isEdited={isPolicyChanged}
          save={() => savePolicy(product, policy)}
        />
      )}
    </Card>
  );
}

/** Somebody else makes the images only for a listing that the seller completes. */
function inOneStore(
  { ai_image_generation: ai, ...policy }: ExecutionPolicy,
  hasChannel: boolean,
): ExecutionPolicy {
  // Automatic listing offers no producer, so undefined has to become true or false. With two
  // channels it becomes true, with none or an unread list false. `??` rather than `||` keeps an
  // explicit false, the seller's own images, even when channels exist.
  return { ...policy, auto_task_generation: true, ai_image_generation: ai ?? hasChannel };
}

/**
 * The reverse step: true isn't offered here and becomes undefined, while false stays false.
 * `image_profile_id` is carried along, so a seller who switches back to automatic finds the same
 * channel chosen.
 */
function inListingBuilder({ ai_image_generation: ai, ...policy }: ExecutionPolicy): ExecutionPolicy {
  return { ...policy, auto_task_generation: false, ai_image_generation: ai === false ? false : undefined };
}

/**
 * The options need values that differ as strings, since `Choice` compares them in that form.
 */
interface ChoiceProps<Value> {
  name: string;
  disabled: boolean;
  value: Value;
  change(value: Value): void;
  options: { value: Value; label: string; text: ReactNode; disabled?: boolean }[];
}

/**
 * Radio values are strings here, so that undefined can be selected like true and false: it becomes
 * "undefined" and is mapped back through the options. A value that no option has, such as
 * undefined under automatic listing, leaves every radio empty. The cast is needed because `find`
 * may return nothing, which looks the same as the option whose value is undefined.
 */
function Choice<Value extends boolean | undefined>({
  name,
  disabled,
  value,
  change,
  options,
}: ChoiceProps<Value>) {
  return (
    <>
      <span>{name}</span>
      <Radio.Group
        className="plan-editor-choices"
        aria-label={name}
        disabled={disabled}
        value={String(value)}
        onChange={({ target }) =>
          change(options.find(option => String(option.value) === target.value)?.value as Value)
        }
      >
        {options.map(({ value: own, label, text, disabled: closed }) => (
          <Radio key={label} value={String(own)} disabled={closed || disabled}>
            {label}
            <small>{text}</small>
          </Radio>
        ))}
      </Radio.Group>
    </>
  );
}

/**
 * `place` has to equal the first of the save row's `inputs`, because the row looks up the outcome
 * under that name.
 */
function savePolicy(product: OpenProduct, execution_policy: ExecutionPolicy) {
  return product.act(
    'sop.preparation_plan_policy_save',
    { execution_policy },
    {
      place: 'execution_policy',
      saves: ['execution_policy'],
      // Compares with the policy that was sent, not with the input at that moment, which the
      // seller may have edited since.
      isStored: ({ preparation }) => same(savedPolicy(preparation.operation_plan ?? {}), execution_policy),
    },
  );
}
