import { PlusOutlined } from '@ant-design/icons';
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import type { DraftAttribute } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { AttributeCell } from './attribute-cell.tsx';
import { type Arrangement, arrangeFields } from './attribute-order.ts';
import {
  type AttributeEdits,
  type AttributeField,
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
  /** What is wrong with an attribute, by its name. */
  problems?: ReadonlyMap<string, string>;
  /** Where a value comes from that the seller hasn't entered. */
  originOf?(attribute: DraftAttribute, definition?: AttributeDefinition): string | undefined;
  suggestions: ReadonlyMap<string, string[]>;
  /** Whether optional attributes are folded also when they have a value. */
  foldsFilled?: boolean;
  addLabel: string;
  editable: boolean;
  edits: AttributeEdits;
  /** Stands beside what is folded. */
  actions?: ReactNode;
  /** What is rarely needed. It is folded together with the optional attributes. */
  tools?: ReactNode;
}

const NO_ATTRIBUTES: DraftAttribute[] = [];
const NO_SUGGESTIONS: string[] = [];

/** Fields may move only after the click with which the seller has left a field. */
const REORDER_DELAY_MS = 300;

/** All attributes of a product: those that the marketplace asks for, and those that the seller has added. */
export function AttributeFields(props: Props) {
  const { attributes = NO_ATTRIBUTES, definitions, problems, suggestions, editable, edits } = props;
  const { foldsFilled } = props;
  const [held, setHeld] = useState<Arrangement | null>(null);
  const [unfolded, setUnfolded] = useState(false);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const rows = useShownRows(attributes);
  const { main, optional } = useMemo(
    () => arrangeFields(attributeFields(rows, definitions), held, foldsFilled),
    [rows, definitions, held, foldsFilled],
  );

  const grid = useRef<HTMLFieldSetElement>(null);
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
        problem={problems?.get(name) ?? ''}
        origin={row && props.originOf?.(row, definition)}
        suggestions={suggestions.get(name) ?? NO_SUGGESTIONS}
        editable={editable}
        edits={edits}
      />
    );
  };

  return (
    <fieldset
      className="attribute-grid"
      aria-label="属性"
      ref={grid}
      onFocus={() => {
        clearTimeout(leaving.current);
        setHeld(held => held ?? { main, optional });
      }}
      onBlur={() => {
        leaving.current = setTimeout(() => setHeld(null), REORDER_DELAY_MS);
      }}
    >
      {main.map(cell)}
      <div className="attribute-more">
        <button type="button" aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)}>
          {optional.length > 0 ? `选填属性 ${optional.length} 项` : '更多属性'}
        </button>
        {props.actions}
      </div>
      {unfolded && optional.map(cell)}
      {unfolded && (
        <div className="attribute-tools">
          <ActionButton
            size="small"
            uiRole="add"
            icon={<PlusOutlined />}
            disabled={!editable || rows.length >= MOST_ATTRIBUTES}
            disabledReason={rows.length >= MOST_ATTRIBUTES ? `最多 ${MOST_ATTRIBUTES} 项属性` : undefined}
            onClick={add}
          >
            {props.addLabel}
          </ActionButton>
          {props.tools}
        </div>
      )}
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
