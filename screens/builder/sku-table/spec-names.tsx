import { Select, Tooltip } from 'antd';
import { useEffect, useRef } from 'react';
import { categoryNames, type DraftForm, type DraftSku } from '../../../contract/listings/drafts.ts';
import { missingSpecNames } from '../../../contract/readiness/skus.ts';
import { NAMES_WITHOUT_STORE } from '../../../contract/skus/spec-names.ts';
import { ask, type Question } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { same } from '../../kit/merge-changes.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { ChangeForm, FormPatch } from '../draft-editor/index.ts';

/** The names that a store offers for the specs, such as colour and size. Each category has its own. */
export interface OfferedNames {
  names: readonly string[];
  /** Where the names come from. */
  source: string;
  failure?: string;
  reading: boolean;
  read(): void;
}

type SpecName = keyof typeof VALUES;

/** Where the SKUs have their texts for a spec. */
const VALUES = { spec1: 'value1', spec2: 'value2' } as const;
const TITLES: Record<SpecName, string> = { spec1: '规格一', spec2: '规格二' };
const NO_NAMES: readonly string[] = [];
const READ_FAILED = '没能读到规格名称';

/** Reads the names that the draft's store offers. */
export function useOfferedNames(form: DraftForm, isPlan: boolean): OfferedNames {
  const request = { store_id: form.store_id ?? '', categories: categoryNames(form) };
  const { content, failure, reading, read } = useAnswer(JSON.stringify(request), () =>
    invokeInBackground('builder.spec_options', request),
  );
  const hasNoStore = isPlan && !form.store_id;
  const { names = NO_NAMES, source = '' } = hasNoStore ? { names: NAMES_WITHOUT_STORE } : (content ?? {});
  return { names, source, failure, reading, read };
}

interface UsualNames {
  /** The id of the draft. */
  draft: string;
  form: DraftForm;
  names: readonly string[];
  editable: boolean;
  /** Otherwise the seller may only be looking, and a program may be at work. Their first change tells. */
  isAtWork: boolean;
  fillIn: ChangeForm;
}

/** Specs that the SKUs need get the store's first names. */
export function useUsualNames({ draft, form, names, editable, isAtWork, fillIn }: UsualNames): void {
  const seen = useRef({ draft, form });
  const missing = editable && names.length > 0 ? neededNames(form).join() : '';
  useEffect(() => {
    if (seen.current.draft !== draft) seen.current = { draft, form };
    if (missing && (isAtWork || !same(form, seen.current.form))) fillIn(form => usualNames(form, names));
  }, [missing, draft, form, names, isAtWork, fillIn]);
}

function neededNames(form: DraftForm): SpecName[] {
  const missing = missingSpecNames(form);
  return (Object.keys(TITLES) as SpecName[]).filter(spec => missing.includes(`${TITLES[spec]}名称`));
}

/** Gives up a spec, with the texts that the SKUs have for it: without its name, no store takes them. */
function withoutSpec(spec: SpecName) {
  return ({ skus = [] }: DraftForm): Partial<DraftForm> => ({
    [spec]: '',
    skus: skus.map((sku): DraftSku => ({ ...sku, [VALUES[spec]]: '' })),
  });
}

function aboutTexts(spec: SpecName, texts: number): Question {
  return {
    title: `不用${TITLES[spec]}？`,
    content: `${texts} 个SKU的${TITLES[spec]}文字会一起删除，不能撤销。`,
    okText: '删除文字',
    cancelText: '返回',
    danger: true,
  };
}

function usualNames(form: DraftForm, names: readonly string[]): Partial<DraftForm> {
  const { spec1, spec2 } = form;
  const chosen: Partial<DraftForm> = {};
  for (const spec of neededNames(form))
    chosen[spec] = names.find(name => ![spec1, spec2, chosen.spec1].includes(name)) ?? '';
  return chosen;
}

interface ChoiceProps {
  spec: SpecName;
  form: DraftForm;
  offered: OfferedNames;
  editable: boolean;
  change: ChangeForm;
  /** Changes many rows in a way that the seller can take back. Where there is none, they are asked before texts are lost. */
  apply?: ChangeForm;
}

/** The name of a spec in the head of its column. The seller can choose another one there. */
export function SpecNameChoice({ spec, form, offered, editable, change, apply }: ChoiceProps) {
  const name = form[spec] ?? '';
  const { names, source, failure, reading, read } = offered;
  const caption = `${TITLES[spec]}名称`;
  const isOfStore = names.length > 0 && names !== NAMES_WITHOUT_STORE;
  const isOffered = !name || !isOfStore || names.includes(name);
  const kept = name && !names.includes(name) ? [{ value: name, label: name, disabled: true }] : [];
  const nothing = names.length === 0 ? '请先选择目标店铺和类目' : '没有匹配类型';
  const isNeeded = neededNames({ ...form, ...withoutSpec(spec)(form) }).includes(spec);
  const choose = async (chosen: string) => {
    if (chosen) return change({ [spec]: chosen } as FormPatch);
    const texts = form.skus?.filter(sku => sku[VALUES[spec]]?.trim()).length ?? 0;
    if (apply || texts === 0 || (await ask(aboutTexts(spec, texts)))) (apply ?? change)(withoutSpec(spec));
  };
  return (
    <span className="sku-spec">
      {TITLES[spec]}
      <Select
        size="small"
        variant="borderless"
        aria-label={caption}
        placeholder={spec === 'spec1' ? '选名称' : '不用'}
        showSearch={{ optionFilterProp: 'label' }}
        popupMatchSelectWidth={false}
        value={name || undefined}
        options={[
          ...kept,
          ...names.map(value => ({ value, label: value })),
          ...(name && !isNeeded ? [{ value: '', label: '不用' }] : []),
        ]}
        loading={reading}
        notFoundContent={reading ? '正在读取…' : failure ? READ_FAILED : nothing}
        popupRender={list => (
          <>
            {list}
            {source && names.length > 0 && (
              <p className="sku-spec-source">规格名称来自{source}，请以平台实际选项为准。</p>
            )}
          </>
        )}
        disabled={!editable}
        onOpenChange={open => open && failure && read()}
        onChange={choose}
      />
      {!isOffered && (
        <Tooltip
          title={`原规格类型不在当前候选中，已保留原值，请按平台实际选项核对。可以选：${names.join('、')}`}
        >
          <small>沿用原名</small>
        </Tooltip>
      )}
    </span>
  );
}

/** Only where a name is missing: the others can stay as they are. */
export function UnreadNames({ form, offered }: { form: DraftForm; offered: OfferedNames }) {
  const { failure, reading, read } = offered;
  if (!failure || missingSpecNames(form).length === 0) return null;
  return (
    <FailedNotice
      inForm
      retryText="重试"
      title={READ_FAILED}
      reason={failure}
      reading={reading}
      retry={read}
    />
  );
}
