import { Input } from 'antd';
import type { MissingInput, OneclickSet } from '../../../../contract/oneclick-set.ts';
import type { ProductFact } from '../../../../contract/preparation.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import type { Navigate } from '../../../kit/navigate.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { changeFacts } from '../../sections/basic/attributes-from-facts.ts';
import { TYPED, typedFact } from '../../sections/basic/facts.ts';
import { listingText, WRITTEN } from '../../sections/copy/listing-text.ts';
import { settleTexts } from '../../sections/copy/text-actions.ts';
import { settleInput } from './settle-input.ts';
import { missingElsewhere, missingText } from './standing.ts';

interface Props {
  /** The first of them is settled next. */
  missing: MissingInput[];
  product: OpenProduct;
  job: PlannedJob;
  navigate: Navigate;
}

/** The name of the fact, and how the label of the input begins. */
const USAGE = '用途';
const USAGE_INPUT = `商品${USAGE}`;

/** What the seller reads beside the step. */
export function missingStepText(set: OneclickSet, job: PlannedJob): string {
  const missing = missingElsewhere(set);
  const [first] = missing;
  if (first?.label.startsWith(USAGE_INPUT))
    return usageOf(job) ? `${USAGE_INPUT}太笼统，请写具体些` : `先写${USAGE_INPUT}`;
  return first?.target === 'plan-copy' && oldTexts(job)
    ? `${set.input_changed ? '' : '商品资料有过变化，'}标题和卖点还能用吗？`
    : missingText(missing);
}

/** Whether that takes no other page. */
export function isSettledHere({ label, target }: MissingInput, job: PlannedJob): boolean {
  return label.startsWith(USAGE_INPUT) || (target === 'plan-copy' && oldTexts(job) !== undefined);
}

/** Settles an input that one-click images need. What takes a few words or a click needs no other page. */
export function MissingStep({ missing: [input], product, job, navigate }: Props) {
  if (!input) return null;
  if (input.label.startsWith(USAGE_INPUT)) return <UsageField product={product} job={job} />;
  const old = input.target === 'plan-copy' ? oldTexts(job) : undefined;
  return (
    <>
      <ActionButton
        size="small"
        uiRole={old ? 'normal' : 'functional'}
        icon={null}
        onClick={() => void settleInput(input, navigate)}
      >
        {old ? '去改文案' : '去补资料'}
      </ActionButton>
      {old && (
        <RunButton size="small" uiRole="functional" icon={null} run={() => settleTexts(product, 'save', old)}>
          继续使用
        </RunButton>
      )}
    </>
  );
}

function usageOf({ preparation }: PlannedJob): ProductFact | undefined {
  return preparation.facts?.find(({ field }) => field === USAGE);
}

/** It becomes one of the product's facts. */
function UsageField({ product, job }: Pick<Props, 'product' | 'job'>) {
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
function oldTexts(job: PlannedJob): Parameters<typeof settleTexts>[2] | undefined {
  const texts = WRITTEN.map(skill => listingText(skill, job));
  const isUsable = texts
    .filter(({ skill }) => skill === 'title' || skill === 'selling_points')
    .every(({ state, canStay }) => state === '已就绪' || canStay);
  return isUsable
    ? Object.fromEntries(texts.filter(({ canStay }) => canStay).map(({ skill, value }) => [skill, value]))
    : undefined;
}
