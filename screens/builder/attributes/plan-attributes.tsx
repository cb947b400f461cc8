import { type ReactNode, useMemo, useState } from 'react';
import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import { categoryNames, type Draft, type DraftAttribute } from '../../../contract/listings/drafts.ts';
import { builderFieldIssues } from '../../../contract/readiness/index.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { AttributeFields } from './attribute-fields.tsx';
import { attributeEdits } from './attribute-rows.ts';
import { useAttributeRules } from './attribute-rules.ts';
import { RuleWarnings } from './rule-warnings.tsx';
import { proposedValues } from './suggestions.ts';

interface Props {
  /** A product that is being planned and has no draft yet. */
  item: Pick<Draft, 'id' | 'form' | 'source_goods_id' | 'source_attributes'>;
  editable: boolean;
  change: ChangeForm;
  /** Where a value comes from that the seller hasn't entered. */
  originOf(attribute: DraftAttribute, definition?: AttributeDefinition): string | undefined;
  /** What the seller can do with all of them. */
  actions: ReactNode;
  /** The seller has the marketplace's rules read again. */
  onReload?(): void;
}

const PAUSE_MS = 200;

/** The attributes of a planned product. */
export function PlanAttributes({ item, editable, change, originOf, actions, onReload }: Props) {
  const { id, form, source_goods_id, source_attributes } = item;
  const categories = categoryNames(form);
  const [reloads, setReloads] = useState(0);
  const request = {
    categories,
    source_goods_id,
    source_attributes,
    product_plan: true,
    read_platform: false,
  };
  const { schema, reading } = useAttributeRules({
    request: categories.every(Boolean) ? request : null,
    trigger: String(reloads),
    scope: JSON.stringify([id, categories]),
    pauseMs: PAUSE_MS,
  });
  const edits = useMemo(() => attributeEdits(change), [change]);
  const suggestions = useMemo(
    () => proposedValues(source_attributes, schema.fields),
    [source_attributes, schema],
  );
  const problems = useMemo(() => {
    const { issues } = builderFieldIssues({ form, source_category: null }, schema);
    return new Map(issues.map(({ attribute = '', message }) => [attribute, message]));
  }, [form, schema]);

  // Only the marketplace's rules tell what is folded. They are here before anybody waits for them.
  if (reading && schema.fields.length + schema.warnings.length === 0)
    return (
      <section className="attribute-panel attribute-reading appears-late" aria-label="商品属性">
        <span className="hint">正在读取类目属性…</span>
      </section>
    );
  return (
    <section className="attribute-panel" aria-label="商品属性">
      <RuleWarnings
        warnings={schema.warnings}
        reading={reading}
        reload={() => {
          setReloads(count => count + 1);
          onReload?.();
        }}
      />
      <AttributeFields
        attributes={form.attributes}
        definitions={schema.fields}
        problems={problems}
        originOf={originOf}
        suggestions={suggestions}
        foldsFilled
        addLabel="添加属性"
        editable={editable}
        edits={edits}
        actions={actions}
      />
    </section>
  );
}
