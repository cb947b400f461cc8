import { Input } from 'antd';
import { flushSync } from 'react-dom';
import type { MissingInput, OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { changeFacts } from '../../sections/basic/attributes-from-facts.ts';
import { TYPED, typedFact } from '../../sections/basic/facts.ts';
import { showFirst } from '../../sections/basic/show-missing.ts';
import { listingText, WRITTEN } from '../../sections/texts/listing-text.ts';
import { settleTexts } from '../../sections/texts/propose-and-save-texts.ts';
import { missingElsewhere, missingText, settleInput } from './missing-inputs.ts';
import type { OpenSet } from './open-set.ts';
import type { SetProps } from './open-sets.ts';

/** The name of the fact, and how the label of the input begins. */
const USAGE = '用途';
const USAGE_INPUT = `商品${USAGE}`;

/** What the seller reads beside the step. */
export function missingStepText(set: OneclickSet, job: PlannedJob): string {
  const missing = missingElsewhere(set);
  const [first] = missing;
  if (first?.label.startsWith(USAGE_INPUT))
    return usageOf(job) ? `${USAGE_INPUT}太笼统，请写具体些` : `先写${USAGE_INPUT}`;
  return first && oldTextsFor(first, job)
    ? `${set.input_changed ? '' : '商品资料有过变化，'}标题和卖点还能用吗？`
    : missingText(missing);
}

/** Leads to where the seller settles what is missing first: the notice of the open section, or another page. */
export function SupplyButton({ own, set, editor }: SetProps) {
  const { job, navigate } = editor;
  const [input] = missingElsewhere(set);
  if (!input) return null;
  const isSettledHere = input.label.startsWith(USAGE_INPUT) || oldTextsFor(input, job) !== undefined;
  return (
    <ActionButton
      size="small"
      uiRole="functional"
      icon={null}
      onClick={() => (isSettledHere ? showNotice(own) : void settleInput(input, navigate))}
    >
      去补资料
    </ActionButton>
  );
}

/** It has a field or a button for what is missing first. */
function showNotice(own: OpenSet): void {
  flushSync(() => own.open('oneclick'));
  showFirst(['.oneclick .alert-line :is(input, button)']);
}

/** Settles what is missing first. What takes a few words or a click needs no other page. */
export function MissingStep(props: SetProps) {
  const { product, job, navigate } = props.editor;
  const [input] = missingElsewhere(props.set);
  if (!input) return null;
  if (input.label.startsWith(USAGE_INPUT)) return <UsageField product={product} job={job} />;
  const old = oldTextsFor(input, job);
  if (!old) return <SupplyButton {...props} />;
  return (
    <>
      <ActionButton size="small" icon={null} onClick={() => void settleInput(input, navigate)}>
        去改文案
      </ActionButton>
      <RunButton size="small" uiRole="functional" icon={null} run={() => settleTexts(product, 'save', old)}>
        继续使用
      </RunButton>
    </>
  );
}

function usageOf({ preparation }: PlannedJob): ProductFact | undefined {
  return preparation.facts?.find(({ field }) => field === USAGE);
}

/** It becomes one of the product's facts. */
function UsageField({ product, job }: { product: OpenProduct; job: PlannedJob }) {
  const known = usageOf(job);
  const typed = useTypedText({
    value: known?.value ?? '',
    send(text) {
      const value = text.trim();
      if (!value) throw new Error(`请写${USAGE_INPUT}`);
      changeFacts(product, job, facts =>
        known
          ? facts.map(fact =>
              fact.id === known.id ? { ...fact, value, source: TYPED, status: 'confirmed' } : fact,
            )
          : [...facts, typedFact(USAGE, value)],
      );
    },
    sentence: true,
  });
  return (
    <>
      <Input
        {...typed}
        className="oneclick-usage"
        aria-label={USAGE_INPUT}
        placeholder="例如：收纳换季衣物"
      />
      {/* Leaving the field sends its text. */}
      <ActionButton size="small" uiRole="functional" icon={null}>
        保存
      </ActionButton>
    </>
  );
}

/** The texts from before a change of the product, when nothing else is wrong with the title and the selling points. */
function oldTextsFor(
  { target }: MissingInput,
  job: PlannedJob,
): Parameters<typeof settleTexts>[2] | undefined {
  if (target !== 'plan-copy') return undefined;
  const texts = WRITTEN.map(skill => listingText(skill, job));
  const isUsable = texts
    .filter(({ skill }) => skill === 'title' || skill === 'selling_points')
    .every(({ state, canStay }) => state === '已就绪' || canStay);
  return isUsable
    ? Object.fromEntries(texts.filter(({ canStay }) => canStay).map(({ skill, value }) => [skill, value]))
    : undefined;
}
