import { type RefSelectProps, Select } from 'antd';
import { useEffect, useRef, useState } from 'react';
import { categoryNames, type DraftForm } from '../../../contract/drafts.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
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
 * choice opens the next list.
 */
export function CategoryPathSelects({ form, editable, change, note }: Props) {
  const names = categoryNames(form);
  const levels = [useLevel(names, 0), useLevel(names, 1), useLevel(names, 2)];
  const unread = levels.filter(({ failure }) => failure);
  const [opened, open] = useState<number>();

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
          choose={name => {
            change(categoryPatch([...names.slice(0, index), name]));
            open(name ? index + 1 : undefined);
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
  choose(name: string): void;
  note?: string;
}

function CategoryLevelSelect({ level, current, editable, isOpen, open, choose, note }: LevelProps) {
  const { label, reachable, content: options = [], failure, reading, read } = level;
  const listed = current === '' || options.includes(current) ? options : [current, ...options];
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
        options={listed.map(name => ({ value: name, label: name }))}
        disabled={isClosed}
        loading={reading}
        allowClear
        showSearch={{ optionFilterProp: 'label' }}
        notFoundContent={reading ? '正在读取类目…' : failure ? READ_FAILED : '没有找到类目'}
        open={isOpen && !isClosed}
        onOpenChange={isOpen => {
          open(isOpen);
          if (isOpen) read();
        }}
        onChange={(name = '') => name !== current && choose(name)}
      />
    </div>
  );
}
