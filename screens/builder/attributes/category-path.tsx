import { type RefSelectProps, Select } from 'antd';
import { useEffect, useRef, useState } from 'react';
import { categoryNames, type DraftForm } from '../../../contract/listings/drafts.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { closeness, useLowerCategories } from './category-search.ts';
import './category-path.css';

const categoryLevelLabels = ['一级类目', '二级类目', '三级类目'] as const;

const READ_FAILED = '没能读到类目';

interface Props {
  form: DraftForm;
  editable: boolean;
  change: ChangeForm;
  /** Why these levels are chosen, when the seller hasn't chosen them. */
  note?: string;
}

/** A patch that sets all three levels. More names are ignored, because the form has no field for them. */
export function categoryPatch(names: string[]): Pick<DraftForm, 'category1' | 'category2' | 'category3'> {
  const [category1 = '', category2 = '', category3 = ''] = names;
  return { category1, category2, category3 };
}

/**
 * The three levels of a product's category. Each is chosen from the marketplace's categories below the one before, whose
 * choice opens the next list. Who types a name into the first one finds the categories of all levels.
 */
export function CategoryPathSelects({ form, editable, change, note }: Props) {
  const names = categoryNames(form);
  const levels = [useLevel(names, 0), useLevel(names, 1), useLevel(names, 2)];
  const unread = levels.filter(({ failure }) => failure);
  const [opened, open] = useState<number>();
  const lower = useLowerCategories();

  return (
    <div className="category-path">
      {levels.map((level, index) => (
        <CategoryLevelSelect
          key={level.label}
          level={level}
          current={names[index] ?? ''}
          editable={editable}
          isOpen={opened === index}
          // The list that closes after a choice leaves the next one open.
          open={isOpen => open(opened => (isOpen ? index : opened === index ? undefined : opened))}
          lower={index === 0 ? lower : undefined}
          choose={chosen => {
            const path = [...names.slice(0, index), ...chosen];
            change(categoryPatch(path));
            open(chosen.length > 0 ? path.length : undefined);
          }}
          note={index === 2 ? note : undefined}
        />
      ))}
      {unread.length > 0 && (
        <FailedNotice
          inForm
          retryText="重试"
          title={`${READ_FAILED}，已选的类目都保留着`}
          reason={unread[0]?.failure}
          reading={unread.some(({ reading }) => reading)}
          retry={() => {
            for (const { read } of unread) read();
          }}
        />
      )}
    </div>
  );
}

type Level = ReturnType<typeof useLevel>;

function useLevel(names: string[], level: 0 | 1 | 2) {
  const parents = names.slice(0, level);
  const reachable = parents.every(Boolean);
  const options = useAnswer(reachable ? JSON.stringify(parents) : null, () =>
    invokeInBackground('builder.category_options', { parents }),
  );
  return { label: categoryLevelLabels[level], reachable, ...options };
}

interface LevelProps {
  level: Level;
  current: string;
  editable: boolean;
  isOpen: boolean;
  open(isOpen: boolean): void;
  /** The categories below this level, where the seller can look for them, too. */
  lower?: ReturnType<typeof useLowerCategories>;
  /** Takes the name of this level and those of the next ones, as far as the seller has chosen them. */
  choose(names: string[]): void;
  note?: string;
}

function CategoryLevelSelect({ level, current, editable, isOpen, open, lower, choose, note }: LevelProps) {
  const { label, reachable, content: options = [], read } = level;
  const listed = current === '' || options.includes(current) ? options : [current, ...options];
  const [wanted, look] = useState('');
  const found = (wanted && lower?.paths) || [];
  const reading = level.reading || (wanted !== '' && lower?.reading);
  const failure = level.failure || lower?.failure;
  const field = useRef<RefSelectProps>(null);
  const isClosed = !editable || !reachable;
  useEffect(() => {
    if (isOpen && !isClosed) field.current?.focus();
  }, [isOpen, isClosed]);
  return (
    <div className="category-level">
      <div className="category-caption">
        <span aria-hidden="true">{label}</span>
        {note && <small>{note}</small>}
      </div>
      <Select
        ref={field}
        aria-label={label}
        placeholder={reachable ? `选择${label}` : '先选择上一级'}
        value={current || undefined}
        options={[...listed.map(name => [name]), ...found].map(path => ({
          value: path.join(' / '),
          label: path.join(' / '),
          name: path.at(-1),
          path,
        }))}
        disabled={isClosed}
        loading={level.reading}
        allowClear
        showSearch={{
          filterOption: (text, option) => closeness(text, option?.name) > 0,
          filterSort: (a, b, { searchValue }) =>
            closeness(searchValue, b.name) - closeness(searchValue, a.name),
          onSearch(text) {
            look(text);
            if (text) lower?.search();
          },
        }}
        notFoundContent={reading ? '正在读取类目…' : failure ? READ_FAILED : '没有找到类目'}
        open={isOpen && !isClosed}
        onOpenChange={isOpen => {
          open(isOpen);
          if (isOpen) read();
          else look('');
        }}
        onChange={(value, option) => {
          if (!value) choose([]);
          else if (value !== current && option && 'path' in option) choose(option.path);
        }}
      />
    </div>
  );
}
