/*
 * Lets the seller write what a plan should be like and, where there is a reference product, choose
 * how closely to follow it. The wish is kept as unsaved input while it is typed, and the button
 * hands it to generatePlan. After a run that succeeds, the text is remembered here for another go.
 * A change of strategy is sent at once, without a button.
 */
import { Input, Radio } from 'antd';
import { useState } from 'react';
import type { ReferenceStrategy } from '../../../../contract/products/plan.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card, ModelPrice } from '../../../kit/page/index.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import { generatePlan } from '../../generate-plan.ts';
import { untilLeft } from '../../open-product/until-left.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import type { Editor } from '../editor.ts';

const STRATEGIES: { value: ReferenceStrategy; label: string }[] = [
  { value: 'optimized', label: '更优方案' },
  { value: 'mirror', label: '1:1对标' },
];
/**
 * Files the outcome of a strategy change and finds it again for the line below the choice, so both
 * must use this key.
 */
const STRATEGY_PLACE = 'reference_strategy';

/** What the seller wants the plan to be like, and how closely it follows a reference product. */
export function Proposal({ editor }: { editor: Editor }) {
  const { product, job, state, facts } = editor;
  const { product_reference, reference_strategy = 'optimized' } = job.preparation;
  // What was proposed for a wish may still be mended with a similar one.
  const [lastWish, keepWish] = useState('');
  const wish = useTypedText({
    value: state.unsaved.instruction ?? lastWish,
    // Typing forgets the remembered wish. An emptied field is kept as undefined, which falls back
    // to lastWish, so without this step the old text would come back as soon as the seller cleared
    // it.
    send(text) {
      keepWish('');
      product.keepInput({ instruction: text || undefined });
    },
    pauseMs: 300,
    sentence: true,
  });
  // Holds for the strategy and the button. The text area isn't given it.
  const locked = !state.editable;
  const propose = async () => {
    // Read once, so that the text remembered after the wait is the one that was sent. If no plan
    // comes of it, nothing is remembered.
    const text = wish.value;
    if (await generatePlan(product, text)) keepWish(text);
  };
  return (
    <Card title={facts.plan ? '修改方案' : '生成方案'}>
      {product_reference && (
        <div className="controls">
          <span id="plan-strategy">当前对标方案</span>
          <Radio.Group
            aria-labelledby="plan-strategy"
            disabled={locked}
            options={STRATEGIES}
            value={reference_strategy}
            onChange={({ target }) =>
              void product.act(
                'sop.preparation_plan_strategy',
                { reference_strategy: target.value },
                { place: STRATEGY_PLACE },
              )
            }
          />
        </div>
      )}
      <OutcomeLine outcome={state.outcomes[STRATEGY_PLACE]} />
      {facts.isOtherStrategy && (
        <p className="plan-editor-fault">现有方案是按另一种对标方式做的，请重新生成，或改回原来的选择。</p>
      )}
      <Input.TextArea
        {...wish}
        aria-label="对方案的要求"
        rows={3}
        placeholder="描述本款经营方向或局部修改，例如：保留容量和装数，仅为带盖SKU补充已确认的密封说明。"
      />
      {facts.plan ? (
        <div className="controls">
          <RunButton
            uiRole="functional"
            disabled={locked || !wish.value.trim()}
            disabledReason={locked ? undefined : '先写一句要求'}
            run={() => untilLeft(product, propose)}
          >
            按要求修改
          </RunButton>
          <span className="hint">
            写“标题”、“主图”或“SKU文案”时，只改那一部分。
            <ModelPrice />。{facts.isAdopted && '修改后要重新采用。'}
          </span>
        </div>
      ) : (
        <p className="hint">
          留空时，按已确认的商品资料生成。约 2 分钟。
          <ModelPrice />。
        </p>
      )}
    </Card>
  );
}
