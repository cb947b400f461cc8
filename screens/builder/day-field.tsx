import { localDay } from '../../contract/days.ts';
import { DateField } from '../kit/date-field.tsx';
import type { DraftEditor } from './draft-editor/index.ts';

interface Props {
  /** The id of the draft. */
  draft: string;
  day: string;
  editable: boolean;
  editor: DraftEditor;
}

/** The day on which a draft is published. Messages lead to it. */
export function DayField({ draft, day, editable, editor }: Props) {
  return (
    <>
      <label htmlFor="builder-date">发布日期</label>
      <DateField
        key={draft}
        id="builder-date"
        label="发布日期"
        placeholder="如：2027-01-05"
        disabled={!editable}
        earliest={localDay(new Date())}
        value={day}
        change={publish_date => editor.editBuilderForm({ publish_date })}
      />
    </>
  );
}
