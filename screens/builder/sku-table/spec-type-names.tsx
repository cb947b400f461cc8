/*
 * Lets the seller pick a draft's two spec names from candidates read in the background for its
 * store and categories. The form alone holds the chosen names: each select shows the form's value
 * and writes back through the change callback, while the answer supplies only the options and the
 * note on their source. A failed read adds a notice with a retry and leaves the form's names
 * untouched.
 */
import { Select } from 'antd';
import { categoryNames, type DraftForm } from '../../../contract/drafts.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { ChangeForm } from '../draft-editor/index.ts';

interface Props {
  form: DraftForm;
  editable: boolean;
  change: ChangeForm;
}

const SPEC_NAMES = [
  { field: 'spec1', caption: '规格一名称' },
  { field: 'spec2', caption: '规格二名称' },
] as const;

const READ_FAILED = '规格名称没有读取成功';

/** The names of the two specs, such as colour and size. The marketplace has a list of names for each category. */
export function SpecTypeNamesEditor({ form, editable, change }: Props) {
  // This object is new on every render, so it goes to useAnswer as JSON text, which stays equal
  // while store and categories do.
  const request = { store_id: form.store_id ?? '', categories: categoryNames(form) };
  const {
    content: options,
    failure,
    reading,
    read,
  } = useAnswer(JSON.stringify(request), () => invokeInBackground('builder.spec_options', request));
  // Without an answer the list is empty, and a name that the form already has then counts as kept.
  const names = options?.names ?? [];
  const empty = names.length === 0 ? '请先选择任务店铺和类目' : '没有匹配类型';
  // Reading comes before failure, so a retry shows progress instead of the old error.
  const emptyText = reading ? '正在读取…' : failure ? READ_FAILED : empty;
  const isKept = (name: string | undefined) => Boolean(name) && !names.includes(name ?? '');

  return (
    <div className="spec-names">
      {SPEC_NAMES.map(({ field, caption }) => {
        // An empty name becomes undefined, because the select shows its placeholder only without a
        // value.
        const name = form[field] || undefined;
        // With 颜色 in the form and only 尺码 on offer, the list starts with a disabled 颜色（原有）. With
        // no names at all the label stays plain, since there is nothing to compare it with.
        const kept = isKept(name)
          ? [{ value: name, label: names.length > 0 ? `${name}（原有）` : name, disabled: true }]
          : [];
        return (
          // biome-ignore lint/a11y/noLabelWithoutControl: the select has its own label
          <label key={field}>
            <span>{caption}</span>
            <Select
              aria-label={caption}
              placeholder="请选择，如颜色、尺码"
              showSearch={{ optionFilterProp: 'label' }}
              allowClear
              value={name}
              options={[...kept, ...names.map(value => ({ value, label: value }))]}
              loading={reading}
              notFoundContent={emptyText}
              disabled={!editable}
              onChange={(name?: string) => change({ [field]: name ?? '' })}
            />
          </label>
        );
      })}
      {failure && (
        <FailedNotice
          inForm
          retryText="重试"
          title={READ_FAILED}
          reason={failure}
          reading={reading}
          retry={read}
        />
      )}
      {!options && !failure && <p className="spec-names-source">正在读取候选名称…</p>}
      {options && (
        <p className="spec-names-source">
          候选名称：{options.source || '来源未注明'}。请以平台实际选项为准。
          {names.length > 0 && (isKept(form.spec1) || isKept(form.spec2)) && (
            <strong>原规格类型不在当前候选中，已保留原值，请按平台实际选项核对。</strong>
          )}
        </p>
      )}
    </div>
  );
}
