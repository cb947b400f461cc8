/*
 * Draws the attribute section of a draft: notices about its category, then the fields with their
 * tools. The draft goes through useDraftRules, whose schema decides which fields are defined,
 * which problems stand at them and which values are suggested. Edits leave as patches through
 * change and come back in a new item. While a source product is known but the marketplace's rules
 * are not, the panel works in a second mode, with required fields only and suggestions from that
 * product.
 */
import { CloudSyncOutlined, ReloadOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useMemo } from 'react';
import { categoryNames, type Draft } from '../../../contract/listings/drafts.ts';
import { type AttributeState, builderFieldIssues } from '../../../contract/readiness/index.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { isPublished } from '../draft-standing.ts';
import { AttributeFields } from './attribute-fields.tsx';
import { attributeEdits } from './attribute-rows.ts';
import { READ_FAILED } from './attribute-rules.ts';
import { CategoryChange } from './category-change.tsx';
import { isCategoryIssue, useDraftRules, useReportedState } from './draft-rules.ts';
import { RuleWarnings } from './rule-warnings.tsx';
import { Recommendations, SourceReference } from './source-category.tsx';
import { originIn, useMeantValues } from './source-values.ts';
import { proposedValues } from './suggestions.ts';

interface Props {
  item: Draft;
  /**
   * When false, the platform read and the category confirmation are disabled. Reloading stays
   * possible, because it changes nothing in the form.
   */
  editable: boolean;
  change: ChangeForm;
  /**
   * Gets the schema together with its scope, so that the receiver can tell which store and
   * category the rules belong to.
   */
  onState?(state: AttributeState): void;
}

/** The attributes of a draft, and a comparison of its category with the marketplace and the source product. */
export function AttributePanel({ item, editable, change, onState }: Props) {
  const { form, source_category, source_goods_id, source_attributes } = item;
  const { state, reading, refreshing, refresh, reload, confirmSource } = useDraftRules(item, change);
  const { schema } = state;
  useReportedState(state, onState);
  // This can patch the form by itself: after a change of category, PP from the source product
  // becomes the option 塑料.
  useMeantValues(item, state, editable, change);

  // Without the marketplace's rules, only the source product can suggest values.
  const fromSource = Boolean(source_goods_id) && !schema.platform && !reading;
  // A listing can't be created without those that are required.
  const definitions = useMemo(
    () => (fromSource ? schema.fields.filter(({ required }) => required) : schema.fields),
    [fromSource, schema],
  );
  // Outside the source mode the list is empty, so nothing of the source product is proposed here.
  const suggestions = useMemo(
    () => proposedValues(fromSource ? source_attributes : [], definitions),
    [fromSource, source_attributes, definitions],
  );
  const originOf = useMemo(() => originIn(source_attributes), [source_attributes]);
  const edits = useMemo(() => attributeEdits(change), [change]);
  // Splits the issues by where they are shown: warnings without an attribute go into the notice at
  // the top, those with one go to their field.
  const { categoryIssues, problems } = useMemo(() => {
    // Nothing of it can be changed any more.
    const { issues } = isPublished(item) ? { issues: [] } : builderFieldIssues(item, schema);
    // The map below keeps one message for each attribute. With two issues for 材质, the later one is
    // shown.
    const named = issues.filter(({ attribute }) => attribute);
    return {
      categoryIssues: issues.filter(isCategoryIssue).map(({ message }) => message),
      problems: new Map(named.map(({ attribute = '', message }) => [attribute, message])),
    };
  }, [item, schema]);

  // Matches the whole warning. A failed platform read adds a longer text, which doesn't count
  // here, but useDraftRules keeps READ_FAILED beside it while the rules are still unread.
  const unread = schema.warnings.includes(READ_FAILED);
  const isBusy = reading || refreshing;
  const tools = (
    <>
      <ActionButton
        size="small"
        icon={<CloudSyncOutlined />}
        loading={refreshing}
        disabled={!editable || reading || !form.store_id}
        disabledReason={form.store_id ? undefined : '请先选择目标店铺'}
        onClick={() => void refresh()}
      >
        {fromSource ? '刷新当前类目平台属性' : '读取平台类目与属性'}
      </ActionButton>
      {!fromSource && (
        <ActionButton type="text" size="small" icon={<ReloadOutlined />} disabled={isBusy} onClick={reload}>
          {isBusy ? '加载中…' : '重新加载'}
        </ActionButton>
      )}
      {!fromSource && !unread && (
        <span className="hint" role="status">
          {refreshing ? '正在从平台读取属性，可以先填写其他内容…' : rulesText(item, schema, reading)}
        </span>
      )}
    </>
  );
  return (
    <section className="attribute-panel" aria-label="平台属性">
      {categoryIssues.length > 0 && (
        <Alert
          type="warning"
          showIcon
          title={`类目需要核对：${categoryIssues.join('；')}`}
          action={
            <ActionButton size="small" disabled={!editable} onClick={confirmSource}>
              确认使用当前类目
            </ActionButton>
          }
        />
      )}
      {fromSource && (
        <SourceReference category={source_category} isChosen={categoryNames(form).every(Boolean)} />
      )}
      {/* Another product brings values of its own. */}
      <CategoryChange key={item.source_goods_id} form={form} />
      <RuleWarnings warnings={schema.warnings} reading={reading} reload={reload} />
      <Recommendations category={source_category} form={form} editable={editable} change={change} />

      <AttributeFields
        attributes={form.attributes}
        definitions={definitions}
        problems={problems}
        originOf={originOf}
        suggestions={suggestions}
        addLabel="添加自定义属性"
        editable={editable}
        edits={edits}
        tools={tools}
      />
    </section>
  );
}

/** What the attributes below are, and whether the marketplace's rules are still to come. */
function rulesText({ form }: Draft, schema: AttributeState['schema'], reading: boolean): string {
  // The order matters: a running read hides what the schema says, and fields without platform
  // rules count as a mere reference.
  if (reading) return '正在读取类目属性…';
  if (schema.platform_rules) return '以下是该店铺在这个类目下的平台规则。';
  if (schema.fields.length > 0) return '还没有读取该店铺的平台规则，以下属性供参考。';
  // Asks for all three levels, although useDraftRules reads from two on: 家居/收纳 without a third
  // level and without fields still gets this text.
  if (!categoryNames(form).every(Boolean)) return '选好类目后，这里显示平台要求的属性。';
  return '没有类目属性可以参考，可以添加自定义属性。';
}
