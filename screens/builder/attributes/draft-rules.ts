import { message } from 'antd';
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { categoryNames, type Draft, targetStores } from '../../../contract/listings/drafts.ts';
import {
  type AttributeState,
  attributeScope,
  builderFieldIssues,
  type CheckIssue,
} from '../../../contract/readiness/index.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { STEP_LIMIT } from '../../kit/time-limit.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { READ_FAILED, useAttributeRules } from './attribute-rules.ts';
import { categoryPatch } from './category-path.tsx';
import { useFieldsOfAllStores } from './required-by-other-stores.ts';

const PAUSE_MS = 600;
/** The marketplace is read in the store's browser, page by page. */
const PLATFORM_LIMIT = { ...STEP_LIMIT, unanswered: '店铺没有答复，请稍后再读取一次。' };
const REFRESH_FAILED = '没能读到平台属性：';
const SCOPE_CHANGED = '读取期间店铺或类目有改动，请重新读取平台属性。';

/** The marketplace's rules for a draft's store and category, and the ways to read or confirm them. */
export function useDraftRules(item: Draft, change: ChangeForm) {
  const { form, source_goods_id } = item;
  const categories = categoryNames(form);
  const isChosen = Boolean(form.category1 && form.category2);
  const scope = attributeScope(item);
  const [reloads, setReloads] = useState(0);
  const [refreshing, setRefreshing] = useState(false);
  const [confirmed, setConfirmed] = useState('');

  const { schema, reading, setRules } = useAttributeRules({
    request: isChosen ? { categories, store_id: form.store_id ?? '' } : null,
    trigger: JSON.stringify([source_goods_id, reloads]),
    scope,
    pauseMs: PAUSE_MS,
  });
  const others = isChosen ? targetStores(form).filter(id => id !== form.store_id) : [];
  const fields = useFieldsOfAllStores(schema.fields, categories, others, PAUSE_MS);
  const source_confirmed = confirmed === sourceKey(scope, item);
  const state = useMemo(
    (): AttributeState => ({ scope, schema: { ...schema, fields, source_confirmed } }),
    [scope, schema, fields, source_confirmed],
  );

  // Null after the panel was closed.
  const latest = useRef<Draft | null>(item);
  useLayoutEffect(() => {
    latest.current = item;
    return () => {
      latest.current = null;
    };
  }, [item]);
  /** Whether the rules that are being read are still for this store and category. */
  const unchanged = () => latest.current !== null && attributeScope(latest.current) === scope;

  /** Reads the rules from the marketplace itself. When its category is different, the seller has to confirm it. */
  const refresh = async () => {
    setRefreshing(true);
    try {
      const request = {
        store_id: form.store_id ?? '',
        categories,
        read_platform: true,
        force_refresh: true,
      };
      const read = await invokeInBackground('builder.category_attributes', request, PLATFORM_LIMIT);
      if (!latest.current) return;
      if (!unchanged()) throw new Error(SCOPE_CHANGED);

      const path = read.category_path?.length ? read.category_path : categories;
      const found = categoryPatch(path);
      const { issues } = builderFieldIssues(item, { ...read, source_confirmed });
      const agrees = categoryNames(found).every((name, level) => name === categories[level]);
      if (agrees && !issues.some(isCategoryIssue)) return setRules(scope, read);

      ActionModal.confirm({
        title: '平台类目需要确认',
        content: `方案类目：${shownPath(categories)}；平台类目：${shownPath(path)}。请确认冲突来源；已填写的属性值将保留。`,
        okText: '确认类目并加载属性',
        cancelText: '取消',
        onOk: () => {
          if (!unchanged()) throw new Error(SCOPE_CHANGED);
          const newScope = attributeScope({ ...item, form: { ...form, ...found } });
          change(found);
          setRules(newScope, read);
          setConfirmed(sourceKey(newScope, item));
          setReloads(count => count + 1);
        },
      });
    } catch (failure) {
      const text = userErrorText(failure);
      // The rules on screen are still right, or still unread, so the seller can go on as before.
      const unread = schema.warnings.filter(warning => warning === READ_FAILED);
      if (unchanged()) setRules(scope, { ...schema, warnings: [...unread, REFRESH_FAILED + text] });
      else if (latest.current) void message.warning(text);
    } finally {
      setRefreshing(false);
    }
  };

  return {
    state,
    reading,
    refreshing,
    refresh,
    reload: () => setReloads(count => count + 1),
    confirmSource: () => setConfirmed(sourceKey(scope, item)),
  };
}

/** Reports the rules on screen to the page, each time they change. */
export function useReportedState(state: AttributeState, onState?: (state: AttributeState) => void): void {
  const report = useEffectEvent((state: AttributeState) => onState?.(state));
  useEffect(() => report(state), [state]);
}

/** Whether an issue is about the category itself, and not about one attribute. */
export function isCategoryIssue({ kind, attribute }: CheckIssue): boolean {
  return kind === '预警' && !attribute;
}

function sourceKey(scope: string, { source_category }: Draft): string {
  return JSON.stringify([scope, source_category]);
}

function shownPath(names: string[]): string {
  return names.filter(Boolean).join(' → ') || '未选择';
}
