import type { InputHTMLAttributes } from 'react';
import { LONGEST_UNIT } from '../../../../../contract/limits.ts';
import type { DraftSku } from '../../../../../contract/listings/drafts.ts';
import type { IntakeValue, ReceiptSku } from '../../../../../contract/products/photo-recognition.ts';
import { skuLabel } from '../../../../../contract/skus/shown-name.ts';
import { TextCell } from '../../../../kit/sku-table/index.ts';
import { typedQuantity } from '../../../../kit/typed-counts.ts';
import { isRefused, sourcedValue } from './intake-values.ts';

interface Field {
  /** Its name for screen readers. */
  column: string;
  /** What the seller has typed. Throws when it can't be used. */
  read(text: string): string | number;
  /** What is wrong with a value that was recognised and can't be used. */
  fault?: string;
  input?: InputHTMLAttributes<HTMLInputElement>;
}

const QUANTITY: Omit<Field, 'column'> = {
  read: typedQuantity,
  fault: '请填写整数',
  input: { placeholder: '数量', inputMode: 'numeric' },
};
const UNIT: Omit<Field, 'column'> = {
  read: text => text.trim(),
  fault: `最多 ${LONGEST_UNIT} 个字`,
  input: { placeholder: '单位', maxLength: LONGEST_UNIT },
};
const FIELDS: Record<IntakeValue, Field> = {
  source_specification: { column: '规格', read: text => text.trim() },
  source_quantity: { ...QUANTITY, column: '一份数量' },
  source_unit: { ...UNIT, column: '一份单位' },
  depicted_quantity: { ...QUANTITY, column: '图里数量' },
  depicted_unit: { ...UNIT, column: '图里单位' },
};

interface Props {
  /** The product's own. */
  skus: DraftSku[];
  rows: ReceiptSku[];
  disabled: boolean;
  /** Without a value, the field shows again what was recognised. */
  enter(row: number, field: IntakeValue, value?: string | number): void;
}

/** What each SKU is, and how many pieces of it buyers get and photos show. */
export function SkuRows({ skus, rows, disabled, enter }: Props) {
  const cell = (row: ReceiptSku, index: number, field: IntakeValue) => {
    const { column, read, fault, input } = FIELDS[field];
    return (
      <div>
        <TextCell
          {...input}
          column={column}
          disabled={disabled}
          id={fieldId(index, field)}
          sku={row.ref_key}
          number={index + 1}
          value={String(sourcedValue(row[field]) ?? '')}
          mark={isRefused(row, field) ? fault : undefined}
          send={text => enter(index, field, text.trim() ? read(text) : undefined)}
        />
      </div>
    );
  };
  /** What tells a SKU from another one with the same first value. */
  const nameOf = ({ id }: ReceiptSku) => {
    const sku = skus.find(sku => sku.id === id);
    const isAlone = skus.every(other => other === sku || other.value1 !== sku?.value1);
    return sku && !isAlone && <small className="hint">{skuLabel(sku)}</small>;
  };
  return (
    <table className="plain-table facts-skus">
      <thead>
        <tr>
          <th>规格</th>
          <th>一份几个数量单位</th>
          <th>图里画几个数量单位</th>
        </tr>
      </thead>
      <tbody>
        {rows.map((row, index) => (
          <tr key={row.ref_key}>
            <td>
              {cell(row, index, 'source_specification')}
              {nameOf(row)}
            </td>
            <td>
              {cell(row, index, 'source_quantity')}
              {cell(row, index, 'source_unit')}
            </td>
            <td>
              {cell(row, index, 'depicted_quantity')}
              {cell(row, index, 'depicted_unit')}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** The id of a field. */
export function fieldId(row: number, field: IntakeValue): string {
  return `facts-${row}-${field}`;
}
