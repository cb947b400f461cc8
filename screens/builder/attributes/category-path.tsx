import { ReloadOutlined } from '@ant-design/icons';
import { Alert, Select } from 'antd';
import { categoryNames, type DraftForm } from '../../../contract/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import './category-path.css';

const categoryLevelKeys = ['category1', 'category2', 'category3'] as const;
const categoryLevelLabels = ['一级类目', '二级类目', '三级类目'] as const;

const READ_FAILED = '类目没有读取成功';

interface PathProps {
  form: DraftForm;
  editable: boolean;
  change: ChangeForm;
}

interface LevelProps extends PathProps {
  level: 0 | 1 | 2;
}

/** A patch that sets all three levels. More names are ignored, because the form has no field for them. */
export function categoryPatch(names: string[]): Pick<DraftForm, (typeof categoryLevelKeys)[number]> {
  const [category1 = '', category2 = '', category3 = ''] = names;
  return { category1, category2, category3 };
}

/** The three levels of a product's category. Each is chosen from the marketplace's categories below the one before. */
export function CategoryPathSelects(props: PathProps) {
  return (
    <div className="category-path">
      <CategoryLevelSelect level={0} {...props} />
      <CategoryLevelSelect level={1} {...props} />
      <CategoryLevelSelect level={2} {...props} />
    </div>
  );
}

export function CategoryLevelSelect({ level, form, editable, change }: LevelProps) {
  const names = categoryNames(form);
  const current = names[level] ?? '';
  const parents = names.slice(0, level);
  const reachable = parents.every(Boolean);
  const {
    content: options = [],
    failure,
    reading,
    read,
  } = useAnswer(reachable ? JSON.stringify(parents) : null, () =>
    invokeInBackground('builder.category_options', { parents }),
  );

  const label = categoryLevelLabels[level];
  const listed = current === '' || options.includes(current) ? options : [current, ...options];
  const choose = (name = '') => {
    if (name !== current) change(categoryPatch([...parents, name]));
  };

  return (
    <div className="category-level">
      <span aria-hidden="true">{label}</span>
      <Select
        aria-label={label}
        placeholder={reachable ? `选择${label}` : '先选择上一级'}
        value={current || undefined}
        options={listed.map(name => ({ value: name, label: name }))}
        disabled={!editable || !reachable}
        loading={reading}
        allowClear
        showSearch={{ optionFilterProp: 'label' }}
        notFoundContent={reading ? '正在读取类目…' : failure ? READ_FAILED : '没有找到类目'}
        onChange={choose}
        onOpenChange={open => open && read()}
      />
      {failure && (
        <Alert
          type="error"
          title={
            <>
              {READ_FAILED}
              <div>{failure}</div>
            </>
          }
          action={
            <ActionButton size="small" uiRole="functional" icon={<ReloadOutlined />} onClick={read}>
              重试
            </ActionButton>
          }
        />
      )}
    </div>
  );
}
