/*
 * Shows one labelled input for each acceptance text of a plan. The values come from
 * acceptanceTexts, which lays the unsaved input over texts worked out from the plan, and typing
 * goes back into the product's unsaved input, so the component holds no text of its own.
 */
import { Input } from 'antd';
import { Fragment, useId } from 'react';
import type { AcceptanceTexts } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView } from '../../../../contract/images/making.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { acceptanceTexts } from './acceptance-texts.ts';
import './drawn.css';

const FIELDS: Record<keyof AcceptanceTexts, string> = {
  evidence: '审核结论',
  ai_label_evidence: 'AI标识',
};
const LONGEST_TEXT = 500;

/** The listing keeps these texts with its images. The seller confirms them, or says it in their own words. */
export function AcceptanceLine({ product, plan }: { product: OpenProduct; plan: ConnectorPlanView }) {
  const id = useId();
  const { unsaved } = useProduct(product);
  // A field that was typed in shows that text, even when it was emptied, because an empty text
  // still replaces the one worked out from the plan.
  const texts = acceptanceTexts(plan, unsaved);
  return (
    <section className="panel acceptance-texts" aria-label="验收说明">
      {(Object.keys(FIELDS) as (keyof AcceptanceTexts)[]).map(field => (
        <Fragment key={field}>
          <label htmlFor={id + field}>{FIELDS[field]}</label>
          <Input
            id={id + field}
            maxLength={LONGEST_TEXT}
            value={texts[field]}
            onChange={({ target }) =>
              product.keepInput({ acceptance: { ...unsaved.acceptance, [field]: target.value } })
            }
          />
        </Fragment>
      ))}
    </section>
  );
}
