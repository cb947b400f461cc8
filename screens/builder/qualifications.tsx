/*
 * Renders the list of certificates in a folding section and sends each edit to the draft as a
 * function of its current form. Rows have no id of their own: position identifies them for
 * editing, removal and focus. The parent holds the list, so an edit shows only when it comes back
 * through `qualifications`.
 */
import { PlusOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { memo } from 'react';
import { flushSync } from 'react-dom';
import type { DraftAsset, DraftForm } from '../../contract/listings/drafts.ts';
import { builderImageCategories } from '../../contract/readiness/index.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { RowButton } from '../kit/page/index.ts';
import { useTypedText } from '../kit/typed-text.ts';
import type { ChangeForm } from './draft-editor/index.ts';
import { imageName } from './image-name.ts';
import { ImageSelect } from './image-select.tsx';

type Qualification = NonNullable<DraftForm['qualifications']>[number];

interface Props {
  /** The id of the draft. */
  draft: string;
  qualifications?: Qualification[];
  assets: DraftAsset[];
  editable: boolean;
  change: ChangeForm;
}

/** The certificates that some products need, each with its picture. */
export const Qualifications = memo(({ draft, qualifications = [], assets, editable, change }: Props) => {
  // Starts from the form that `change` hands over, not from the rendered prop, so an edit made
  // since the last render isn't overwritten.
  const replace = (next: (rows: Qualification[]) => Qualification[]) =>
    change(form => ({ qualifications: next(form.qualifications ?? []) }));
  // Merges into one row and keeps its other field: `fill(1, { image: 'b' })` leaves the name of
  // the second row and all other rows alone.
  const fill = (index: number, entry: Partial<Qualification>) =>
    replace(rows => rows.map((row, at) => (at === index ? { ...row, ...entry } : row)));
  const nameOf = (asset: DraftAsset) =>
    `${builderImageCategories.find(({ value }) => value === asset.category)?.label}/${imageName(asset)}`;

  return (
    <details className="builder-section" id="builder-edit-qualification">
      <summary>
        商品资质（按商品需要填写）
        {qualifications.length > 0 && <small>{qualifications.length} 项</small>}
      </summary>
      {qualifications.map((row, index) => (
        <div className="builder-qualification" key={index}>
          <QualificationName name={row.name} editable={editable} send={name => fill(index, { name })} />
          <ImageSelect
            aria-label="选择资质图片"
            placeholder="选择资质图片"
            draft={draft}
            images={assets}
            nameOf={nameOf}
            value={row.image}
            disabled={!editable}
            allowClear
            onChange={image => fill(index, { image: image ?? '' })}
          />
          <RowButton
            aria-label={`移除资质${row.name || index + 1}`}
            disabled={!editable}
            onClick={event => {
              // Looked up before the removal. Afterwards the button is out of the document and has
              // no `details` above it.
              const section = event.currentTarget.closest('details');
              // `flushSync` puts the shorter list into the DOM at once. Without it, `focusRow`
              // would still count the removed row.
              flushSync(() => replace(rows => rows.toSpliced(index, 1)));
              focusRow(section, index);
            }}
          >
            移除
          </RowButton>
        </div>
      ))}
      <ActionButton
        uiRole="add"
        icon={<PlusOutlined />}
        disabled={!editable}
        onClick={() => replace(rows => [...rows, { name: '', image: '' }])}
      >
        添加资质
      </ActionButton>
    </details>
  );
});

/** After a row was removed, the cursor goes to the one in its place, or else to the button for a new one. */
function focusRow(section: HTMLElement | null, index: number): void {
  // With three rows, removing index 1 focuses the former third row, now at index 1. Removing index
  // 2 finds no field there, so the add button gets the focus. The selector relies on the
  // `aria-label` in `QualificationName`.
  const names = section?.querySelectorAll<HTMLElement>('input[aria-label=资质名称]');
  (names?.[index] ?? section?.querySelector<HTMLElement>('[data-ui-role=add]'))?.focus();
}

function QualificationName({
  name,
  editable,
  send,
}: {
  name: string;
  editable: boolean;
  send(name: string): void;
}) {
  // A component of its own, because `useTypedText` is a hook and can't be called inside the `map`
  // over the rows.
  return (
    <Input
      aria-label="资质名称"
      placeholder="资质名称，如：质检报告"
      disabled={!editable}
      {...useTypedText({ value: name, send })}
    />
  );
}
