import { ArrowRightOutlined } from '@ant-design/icons';
import { useState } from 'react';
import type { PlanPage } from '../../contract/pages.ts';
import { RunButton } from '../kit/actions/index.ts';
import { ModelPrice } from '../kit/page/index.ts';
import { isTypingTaken, useIsTyping } from '../kit/unsaved-texts.ts';
import { planCompletion } from './completion.ts';
import { nextSection } from './first-and-next-page.ts';
import { hasPlan, PLAN_PLACE } from './generate-plan.ts';
import { useOfSet, useOpenStep } from './images/oneclick/open-sets.ts';
import { isAtWork } from './images/oneclick/set-phases.ts';
import { useHasImageStep } from './images/suite-bar.tsx';
import type { OpenProduct, UnsavedInput } from './open-product/index.ts';
import type { Editor } from './plan-editor/editor.ts';
import { StepButtons } from './plan-editor/step-buttons.tsx';
import { finishBasics } from './sections/basic/finish-basics.ts';
import { showMissing } from './sections/basic/show-missing.ts';
import { missingOn, type PlanSection, planSections, unsavedTexts } from './steps-before-adoption.ts';

/** The one button that brings the product nearer to the stores. */
export function NextSectionButton({ editor, section }: { editor: Editor; section: PlanPage }) {
  const { product, job, facts, state, navigate } = editor;
  const { attributes } = state.unsaved;
  const sections = useSections(editor, { attributes });
  // While it takes over what is on the page, the button keeps its name.
  const [taken, keep] = useState<ReturnType<typeof nextSection>>();
  const isTyping = useIsTyping();
  const awaitsImages = useOpenStep(editor) !== undefined && section === 'plan-images';
  const isSecond = useHasImageStep() || awaitsImages;
  const next = taken ?? nextSection(sections, section);
  // The seller has been through the sections of an adopted plan. Its listing comes next.
  const isDone = facts.isAdopted && planCompletion(job).canCreateTask && !unsavedTexts(state.unsaved);
  if (!hasPlan(job) || section === 'plan-check' || isDone)
    return (
      <div className="controls-end">
        {!hasPlan(job) && !state.work && (
          <span className="hint">
            约 2 分钟。
            <ModelPrice />
          </span>
        )}
        <StepButtons
          editor={editor}
          isAlone
          isSecond={isSecond}
          finishPage={isDone && section === 'plan-basic' ? () => isPageTaken(product, section) : undefined}
        />
      </div>
    );

  const missing = taken || isTyping ? undefined : missingOn(job, sections, section);
  const goOn = async () => {
    keep(next);
    try {
      if (await isPageTaken(product, section)) await navigate(next.page);
    } finally {
      keep(undefined);
    }
  };
  return (
    <div className="controls-end">
      <RunButton
        {...(!isSecond && { type: 'primary', uiRole: 'primary' })}
        icon={<ArrowRightOutlined />}
        disabled={state.work !== null || missing !== undefined}
        disabledReason={state.work ? '正在处理，请稍候' : missing}
        run={goOn}
      >
        下一步：{next.label}
      </RunButton>
    </div>
  );
}

/** How far the sections are, together with the main images that are made with one click. */
export function useSections(editor: Editor, unsaved: UnsavedInput): PlanSection[] {
  const step = useOpenStep(editor);
  const isMaking = useOfSet(editor.product, isAtWork);
  return planSections(editor.job, unsaved).map(section => {
    if (section.page !== 'plan-images') return section;
    if (step) return { ...section, stage: '需要处理', step };
    return isMaking ? { ...section, stage: '处理中' } : section;
  });
}

/** Saves what the seller has entered. They stay when that fails. Typed texts of the listing outlast a change of section. */
async function isPageTaken(product: OpenProduct, section: PlanPage): Promise<boolean> {
  if (!isTypingTaken()) return false;
  if (section === 'plan-basic' && !(await finishBasics(product, PLAN_PLACE))) return false;
  const { job } = product.state();
  // What was typed may not have been what is missing.
  if (job && missingOn(job, planSections(job), section)) {
    if (section === 'plan-basic') showMissing();
    return false;
  }
  return product.saveEdits().then(
    () => true,
    () => false,
  );
}
