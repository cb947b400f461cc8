/*
 * Shows where a plan's images come from and how its listing is published, and turns each choice
 * into unsaved input of the product. The three image sources are names for the three states of
 * `ai_image_generation`: `SOURCES` maps a name to the field, `sourceOf` maps the field back.
 * Nothing is sent from here; `change` only keeps or drops the edited policy.
 */
import { Radio, Select } from 'antd';
import type { ExecutionPolicy } from '../../../../contract/product-plan.ts';
import { imageProfileOption } from '../../../kit/image-profiles.ts';
import { Card, EmptyState } from '../../../kit/page/index.ts';
import { same } from '../../../kit/record-parts.ts';
import type { Editor } from '../editor.ts';

/** Where the listing's images come from. */
const SOURCES = {
  ai: { ai_image_generation: true },
  own: { ai_image_generation: false },
  // Nobody here makes them, and the listing doesn't keep its own: a producer claims the order.
  producer: { ai_image_generation: undefined },
} as const;
/**
 * Taken from the keys of `SOURCES`, so a source added there also needs a radio and a case in
 * `sourceOf`.
 */
type Source = keyof typeof SOURCES;

const PUBLISH_MODES = [
  { value: 'manual_review', label: '人工核对后发布' },
  { value: 'auto', label: '条件通过后自动发布' },
] as const;

const ATTEMPTS = [0, 1, 2, 3].map(count => ({ value: count, label: `最多重试${count}次` }));

/** What happens once the plan is adopted: where its images come from, and how the listing is published. */
export function PublishingPart({ editor }: { editor: Editor }) {
  const { product, facts, channels, editable } = editor;
  const { plan, policy, record, isAdopted } = facts;
  // The component calls no hooks, so it may return early. A hook added later has to stand above
  // this line.
  if (!plan) return <EmptyState title="还没有方案" text="生成方案后，在这里决定图片从哪里来、怎么发布。" />;

  // Keeps the whole policy, not just the patch. If the result equals the proposed one, the input
  // is cleared instead: going from manual_review to auto keeps an edit, and going back to
  // manual_review removes it, so the plan no longer counts as edited.
  const change = (patch: Partial<ExecutionPolicy>) => {
    const next = { ...policy, ...patch };
    const saved = record.proposed?.execution_policy;
    product.keepInput({ execution_policy: same(next, saved) ? undefined : next });
  };
  // True only for a list that is known to be empty. While `channels` is undefined, the AI option
  // stays open.
  const noChannel = channels?.length === 0;
  const options = channels?.map(imageProfileOption);
  return (
    <Card title="图片与发布" note={isAdopted && '方案已采用，重新生成方案后才能再改'}>
      <div className="plan-editor-form">
        <span id="plan-image-source">商品图片</span>
        <Radio.Group
          className="plan-editor-choices"
          aria-labelledby="plan-image-source"
          disabled={!editable}
          value={sourceOf(policy)}
          onChange={({ target }) => change(SOURCES[target.value as Source])}
        >
          <Radio value="ai" disabled={noChannel}>
            AI制作图片
            <small>{noChannel ? '还没有可用的图片渠道' : '采用后按图片规划制作，逐张验收'}</small>
          </Radio>
          <Radio value="own">
            用自己的图片
            <small>使用商品填写页里的主图、详情图和SKU图</small>
          </Radio>
          <Radio value="producer">
            交给制图方
            <small>采用后建好图片订单，由制图方领取并交回</small>
          </Radio>
        </Radio.Group>
        {policy.ai_image_generation && (
          <>
            <label htmlFor="plan-image-channel">图片渠道</label>
            <Select
              id="plan-image-channel"
              placeholder="选择本次图片渠道"
              notFoundContent="还没有可用的图片渠道"
              disabled={!editable}
              options={options}
              value={policy.image_profile_id}
              onChange={image_profile_id => change({ image_profile_id })}
            />
          </>
        )}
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
      </div>
      <p className="hint">库存按已确认值冻结；异常暂停待人工核对。</p>
    </Card>
  );
}

function sourceOf({ ai_image_generation: ai }: ExecutionPolicy): Source {
  // Has to come before the truth test, which would take undefined for false and show the
  // producer's order as the seller's own images.
  if (ai === undefined) return 'producer';
  return ai ? 'ai' : 'own';
}
