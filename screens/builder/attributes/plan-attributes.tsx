import { useMemo, useState } from 'react';
import { categoryNames, type Draft } from '../../../contract/drafts.ts';
import type { PreparationRecord } from '../../../contract/preparation.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { AttributeFields } from './attribute-fields.tsx';
import { attributeEdits } from './attribute-rows.ts';
import { useAttributeRules } from './attribute-rules.ts';
import { RuleWarnings } from './rule-warnings.tsx';
import { proposedValues } from './suggestions.ts';

/** A product that is being planned and has no draft yet. */
export interface PlannedProduct
  extends Pick<Draft, 'id' | 'revision' | 'form' | 'source_goods_id' | 'source_attributes'> {
  preparation?: PreparationRecord<unknown> | null;
}

interface Props {
  item: PlannedProduct;
  editable: boolean;
  change: ChangeForm;
  persistedSignature?: string;
}

const PAUSE_MS = 200;

/** The attributes of a planned product. A question that was just answered keeps its place until it is saved. */
export function PlanAttributes({ item, editable, change, persistedSignature }: Props) {
  const { id, form, source_goods_id, source_attributes } = item;
  const categories = categoryNames(form);
  const [reloads, setReloads] = useState(0);
  const { schema, reading } = useAttributeRules({
    request: {
      categories,
      source_goods_id,
      source_attributes,
      product_plan: true,
      read_platform: false,
    },
    trigger: String(reloads),
    scope: JSON.stringify([id, categories]),
    pauseMs: PAUSE_MS,
  });

  const stored = persistedSignature ?? JSON.stringify([item.revision, item.preparation?.revision]);
  const signature = JSON.stringify([id, categories, stored]);
  const [answers, setAnswers] = useState({ signature, names: new Set<string>() });
  if (answers.signature !== signature) setAnswers({ signature, names: new Set() });

  const edits = useMemo(() => {
    const { add, edit, remove } = attributeEdits(change);
    const answer = (name: string, answered: boolean) =>
      setAnswers(({ signature, names }) => {
        const next = new Set(names);
        if (answered) next.add(name);
        else next.delete(name);
        return { signature, names: next };
      });
    return {
      edit,
      add(name: string, value: string) {
        answer(name, true);
        add(name, value);
      },
      remove(row: Parameters<typeof remove>[0]) {
        answer(row.name, false);
        remove(row);
      },
    };
  }, [change]);
  const suggestions = useMemo(
    () => proposedValues(source_attributes, schema.fields),
    [source_attributes, schema],
  );

  return (
    <section className="attribute-panel" aria-label="商品属性">
      <RuleWarnings
        warnings={schema.warnings}
        reading={reading}
        reload={() => setReloads(count => count + 1)}
      />
      <AttributeFields
        attributes={form.attributes}
        definitions={schema.fields}
        answered={answers.names}
        suggestions={suggestions}
        placeholder="历史/来源属性值，可自定义填写"
        addLabel="添加属性"
        editable={editable}
        edits={edits}
      />
    </section>
  );
}
