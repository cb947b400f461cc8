/*
 * Tells the seller what is known about the category of the source product and lists recommended
 * categories to take over. Both components read the same category record, which may be missing. A
 * click on a recommendation hands categoryPatch(names) to change, and the form that comes back
 * then marks that recommendation as used.
 */
import { Alert } from 'antd';
import { categoryNames, type Draft, type DraftForm } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { categoryPatch } from './category-path.tsx';

type Category = Draft['source_category'];

/** What is known about the category of the source product. */
export function SourceReference({ category, isChosen }: { category: Category; isChosen: boolean }) {
  return (
    <Alert
      type="info"
      showIcon
      title={
        <>
          {referenceText(category, isChosen)}
          <div>属性值可以直接选用来源商品的；平台要求以读取到的平台属性为准。</div>
        </>
      }
    />
  );
}

function referenceText(category: Category, isChosen: boolean): string {
  // The order counts: a local match wins even if matched_names is filled too. A missing category
  // fails both tests and gets the last text.
  if (category?.status === 'local')
    return `本地类目参考：${category.names.join(' → ')}；已按完整编号匹配，请核对店铺发布路径。`;
  if (category?.matched_names.length)
    return `来源商品类目：${category.matched_names.join(' → ')}，请核对后选择。`;
  return `没有找到来源商品的类目，${isChosen ? '按你选择的类目填写' : '请自行选择'}。`;
}

interface RecommendationsProps {
  category: Category;
  form: DraftForm;
  editable: boolean;
  change: ChangeForm;
}

/** Categories that fit the source product. A click takes one over. */
export function Recommendations({ category, form, editable, change }: RecommendationsProps) {
  const recommendations = category?.recommendations ?? [];
  if (recommendations.length === 0) return null;
  const chosen = categoryNames(form);
  return (
    <Alert
      type="warning"
      showIcon
      title={
        <>
          推荐类目
          {recommendations.map(({ names, path, reason }) => {
            // Compares only as many levels as the recommendation has: with names A, B it counts as
            // used when the form has A, B, C as well, but not when the form has only A.
            const used = names.every((name, level) => name === chosen[level]);
            return (
              <div className="attribute-recommendation" key={path}>
                <div>
                  <strong>{path}</strong>
                  {reason}
                </div>
                <ActionButton
                  size="small"
                  disabled={used || !editable}
                  disabledReason={used ? '已经是当前类目' : undefined}
                  onClick={() => change(categoryPatch(names))}
                >
                  {used ? '已采用' : '采用此类目'}
                </ActionButton>
              </div>
            );
          })}
        </>
      }
    />
  );
}
