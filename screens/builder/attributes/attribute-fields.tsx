import { PlusOutlined } from '@ant-design/icons';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { AttributeDefinition } from '../../../contract/category-rules.ts';
import type { DraftAttribute } from '../../../contract/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { AttributeCell } from './attribute-cell.tsx';
import {
  type Arrangement,
  type AttributeEdits,
  type AttributeField,
  arrangeFields,
  attributeFields,
  MOST_ATTRIBUTES,
  type ShownRow,
  withKnownKeys,
} from './attribute-rows.ts';
import './attributes.css';

interface Props {
  attributes?: DraftAttribute[];
  /** What the marketplace asks for. */
  definitions: AttributeDefinition[];
  /** Names of attributes that keep their place among the questions although they have a value. */
  answered?: ReadonlySet<string>;
  /** What is wrong with an attribute, by its name. */
  problems?: ReadonlyMap<string, string>;
  suggestions: ReadonlyMap<string, string[]>;
  placeholder: string;
  addLabel: string;
  editable: boolean;
  edits: AttributeEdits;
}

const NO_ATTRIBUTES: DraftAttribute[] = [];
const NO_SUGGESTIONS: string[] = [];

/** Fields may move only after the click with which the seller has left a field. */
const REORDER_DELAY_MS = 300;

/** All attributes of a product: those that the marketplace asks for, and those that the seller has added. */
export function AttributeFields(props: Props) {
  const { attributes = NO_ATTRIBUTES, definitions, answered, problems, suggestions, editable, edits } = props;
  const [held, setHeld] = useState<Arrangement | null>(null);
  const [unfolded, setUnfolded] = useState(false);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const rows = useShownRows(attributes);
  const { main, optional } = useMemo(
    () => arrangeFields(attributeFields(rows, definitions), held),
    [rows, definitions, held],
  );

  const grid = useRef<HTMLDivElement>(null);
  const add = () => {
    flushSync(() => edits.add('', ''));
    // The new attribute is the last one without a name. It has two fields, and the first is for the name.
    const fields = grid.current?.querySelectorAll<HTMLInputElement>('[data-attribute-name=""] input');
    fields?.[fields.length - 2]?.focus();
  };

  const cell = ({ key, row, definition }: AttributeField) => {
    const name = row?.name ?? definition?.name ?? '';
    return (
      <AttributeCell
        key={key}
        row={row}
        definition={definition}
        asked={!row || Boolean(definition && answered?.has(name))}
        problem={problems?.get(name) ?? ''}
        suggestions={suggestions.get(name) ?? NO_SUGGESTIONS}
        placeholder={props.placeholder}
        editable={editable}
        edits={edits}
      />
    );
  };

  return (
    <fieldset
      className="attribute-fields"
      aria-label="属性"
      onFocus={() => {
        clearTimeout(leaving.current);
        setHeld(held => held ?? { main, optional });
      }}
      onBlur={() => {
        leaving.current = setTimeout(() => setHeld(null), REORDER_DELAY_MS);
      }}
    >
      <div className="attribute-grid" ref={grid}>
        {main.map(cell)}
      </div>
      {optional.length > 0 && (
        <details className="attribute-optional" onToggle={event => setUnfolded(event.currentTarget.open)}>
          <summary>选填属性 {optional.length} 项</summary>
          {unfolded && <div className="attribute-grid">{optional.map(cell)}</div>}
        </details>
      )}
      <ActionButton
        uiRole="add"
        icon={<PlusOutlined />}
        disabled={!editable || rows.length >= MOST_ATTRIBUTES}
        disabledReason={rows.length >= MOST_ATTRIBUTES ? `最多 ${MOST_ATTRIBUTES} 项属性` : undefined}
        onClick={add}
      >
        {props.addLabel}
      </ActionButton>
    </fieldset>
  );
}

function useShownRows(attributes: DraftAttribute[]): ShownRow[] {
  const before = useRef<ShownRow[]>([]);
  const rows = useMemo(() => withKnownKeys(before.current, attributes), [attributes]);
  useLayoutEffect(() => {
    before.current = rows;
  }, [rows]);
  return rows;
}
