/*
 * Shows one section of a product's plan and keeps the product fresh while the page is open. The
 * open product holds the state: polling reads it again, `useProduct` brings it into the render,
 * and `useEditor` makes of it the editor that the progress, the next-section button and the
 * section share. Without an editor, the panel says that the product is deleted, couldn't be read,
 * or is still being read. The place in the plan editor is state of this page, handed to the editor
 * and to the drawer alike.
 */
import { PlusOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { acceptedImages } from '../../contract/images/oneclick-adoption.ts';
import type { PlanPage } from '../../contract/pages.ts';
import { DRAFT_GONE } from '../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { LeaveGuardSlot, Navigate } from '../kit/navigate.ts';
import { EmptyState, FailedNotice, FailedState, LoadingState } from '../kit/page/index.ts';
import { startPolling } from '../kit/polling.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { planCompletion } from './completion.ts';
import { hasPlan, PLAN_PLACE } from './generate-plan.ts';
import { ImagesSection } from './images/index.tsx';
import { useFollowedSet, useOfSet } from './images/oneclick/open-sets.ts';
import { isAtWork } from './images/oneclick/set-phases.ts';
import { openProductPlanDialog } from './new-product-dialog/open-dialog.ts';
import { NextSectionButton, useSections } from './next-section-button.tsx';
import type { OpenProduct, ProductState } from './open-product/index.ts';
import { useProduct, useProductsGuard } from './open-product/open-products.ts';
import { OutcomeLine } from './outcome-line.tsx';
import { type Editor, type Place, useEditor } from './plan-editor/editor.ts';
import { PlanEditorDrawer } from './plan-editor/index.tsx';
import { nextSteps } from './plan-editor/next-step.ts';
import { BasicSection } from './sections/basic/index.tsx';
import { showMissing } from './sections/basic/show-missing.ts';
import { CheckSection } from './sections/check-and-adopt/index.tsx';
import type { SectionProps } from './sections/section.ts';
import { CopySection } from './sections/texts/index.tsx';
import { missingOn, type PlanSection, skuTextStep } from './steps-before-adoption.ts';
import { WorkLine } from './work-line.tsx';

/**
 * Counts for the whole time that a product is shown, whether or not work is going on.
 */
const POLL_MS = 5000;

/**
 * All sections take the same props, so the page can swap them by key alone. A new `PlanPage`
 * doesn't compile until it has a section here.
 */
const SECTIONS: Record<PlanPage, (shown: SectionProps & { editor: Editor }) => ReactNode> = {
  'plan-basic': BasicSection,
  'plan-copy': CopySection,
  'plan-images': ImagesSection,
  'plan-check': CheckSection,
};

interface Props {
  product: OpenProduct;
  section: PlanPage;
  /** Opens another product. */
  picker: ReactNode;
  /**
   * Used only through `useNavigateFrom`, which ties it to the product shown.
   */
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** One product's plan: how far it is, the next step, and one of its sections. */
export function ProductPlanPage({ product, section, picker, leaveGuard, ...props }: Props) {
  const state = useProduct(product);
  const { readFailure } = state;
  // The editor, the section and the drawer all get this wrapped function. With `props.navigate`
  // instead, a slow step could still move a seller who has opened another product.
  const navigate = useNavigateFrom(product, props.navigate);
  const [place, go] = useState<Place>();
  // A deleted product is told from other failures only by the message within the failure text.
  const isDeleted = readFailure.includes(DRAFT_GONE);
  // Called even for a deleted product, because React needs the same hooks in the same order in
  // each render.
  const opened = useEditor({ product, place, go, navigate });
  // Drops the editor even where an earlier read would still provide one, so that nobody goes on
  // editing a product that is gone.
  const editor = isDeleted ? undefined : opened;

  useFollowedSet(product);
  // What `startPolling` returns becomes the effect's cleanup, so the polling of one product ends
  // before that of the next begins.
  useEffect(() => startPolling({ everyMs: () => POLL_MS, read: product.read }), [product]);
  useProductsGuard(leaveGuard);

  const Section = SECTIONS[section];
  // A failed read doesn't take away what was read before. With an editor, the section stays and a
  // notice is added below it; without one, the failure fills the panel and offers to read again.
  return (
    <div className="page plan">
      <section className="panel page-bar" aria-label="商品方案工作区">
        <div className="controls">
          {picker}
          <ActionButton uiRole="add" icon={<PlusOutlined />} onClick={() => openProductPlanDialog()}>
            录入新商品资料
          </ActionButton>
          {editor && <NextSectionButton editor={editor} section={section} />}
        </div>
        {/* In the same place, so that the button that begins the work doesn't move. */}
        {state.work ? (
          <WorkLine product={product} work={state.work} />
        ) : (
          editor && <Progress editor={editor} section={section} />
        )}
        <OutcomeLine outcome={state.outcomes[PLAN_PLACE]} />
      </section>
      {editor ? (
        <Section product={product} editor={editor} navigate={navigate} />
      ) : (
        <section className="panel appears-late">
          {isDeleted ? (
            <EmptyState title="这个商品已经删除" text="请在上面选择另一个商品，或录入新商品资料。" />
          ) : readFailure ? (
            <FailedState title="没能读到商品资料" reason={readFailure} retry={product.read} />
          ) : (
            <LoadingState text="正在读取商品资料…" />
          )}
        </section>
      )}
      {editor && readFailure && (
        <FailedNotice title="商品资料暂时没有更新" reason={readFailure} retry={product.read} />
      )}
      <UnsavedNotice product={product} {...state} />
      <PlanEditorDrawer product={product} place={place} go={go} navigate={navigate} />
    </div>
  );
}

/** Opens no page any more once the seller has left the product: a step that took long would take them away from another. */
function useNavigateFrom(product: OpenProduct, navigate: Navigate): Navigate {
  // Holds the product on the screen, and nothing before the effect has run or after its cleanup.
  // If a step of product A ends once B is open, A's function finds B here and opens no page.
  const shown = useRef<OpenProduct>(undefined);
  useEffect(() => {
    shown.current = product;
    return () => {
      shown.current = undefined;
    };
  }, [product]);
  // For a product no longer shown this resolves to false instead of rejecting, so a step that
  // awaits it simply ends.
  return useCallback(async (...to) => shown.current === product && navigate(...to), [product, navigate]);
}

/** How far the sections are, and what the seller does next or can rely on. */
function Progress({ editor, section }: { editor: Editor; section: PlanPage }) {
  const { job, state, navigate, product } = editor;
  const isMaking = useOfSet(product, isAtWork);
  const sections = useSections(editor, state.unsaved);
  // The step of the section in sight comes first, then the first open step of the others. If both
  // plan-basic and plan-copy have a step, the seller on plan-copy reads that of plan-copy, and on
  // plan-images that of whichever comes first in the list.
  const open =
    sections.find(({ page, step }) => step && page === section) ?? sections.find(({ step }) => step);
  // Decides what 去处理 does on plan-basic: if something is missing there, the page points to it with
  // `showMissing`; otherwise the button opens the page of the step.
  const missing = missingOn(job, sections, section);
  return (
    <div className="plan-progress">
      {sections.map(({ page, label, stage }) => (
        <span key={page} aria-current={page === section ? 'step' : undefined}>
          {label} <StatusTag status={stage} />
        </span>
      ))}
      {/* The last section lists all of them. Without a plan, the main button brings most of what is missing. */}
      {open && hasPlan(job) && section !== 'plan-check' ? (
        <span className="plan-missing">
          {open.step}
          {/* The other pages begin with what is open there. */}
          {(section === 'plan-basic' || open.page !== section) && (
            <ActionButton
              size="small"
              onClick={() => (section === 'plan-basic' && missing ? showMissing() : void navigate(open.page))}
            >
              去处理
            </ActionButton>
          )}
        </span>
      ) : (
        <small>
          {section === 'plan-basic' && isMaking ? '正在制作一键主图' : outlook(editor, sections, section)}
        </small>
      )}
    </div>
  );
}

/** What the seller can rely on when nothing stops them. */
function outlook(editor: Editor, sections: PlanSection[], section: PlanPage): string {
  const { job, facts } = editor;
  // An empty text leaves the line blank. Without a plan there is nothing to rely on yet, and an
  // adopted one needs no outlook.
  if (!hasPlan(job) || facts.isAdopted) return '';
  if (section === 'plan-check') {
    // All three conditions must hold. If tasks are generated automatically, or a SKU still has a
    // text step, the hint is left out.
    const goesOn =
      planCompletion(job).canCreateTask && !skuTextStep(job) && !facts.policy.auto_task_generation;
    return goesOn ? nextSteps(editor).hint : '';
  }
  if (section !== 'plan-basic') return '';
  // Takes the first section that has a `later` text, which completes the sentence below. If no
  // section has one, the images count as present too.
  const later = sections.find(({ later }) => later);
  // With two accepted images the text speaks of 其他图片, the other images; with none, simply of 图片.
  const others = acceptedImages(job.preparation, job).length > 0 ? '其他' : '';
  return later ? `资料和文案齐了，${others}图片在${later.later}` : '资料齐了，文案和图片也有了';
}

/** In sight wherever the seller works on the page. */
function UnsavedNotice({ product, saveFailure }: ProductState & { product: OpenProduct }) {
  if (!saveFailure) return null;
  // Some failures leave open whether the save arrived. Those give a warning that says 可能, while
  // the others give an error that states the loss as certain.
  const inDoubt = leavesDoubt(saveFailure);
  return (
    <Alert
      className="alert-line notice-below"
      type={inDoubt ? 'warning' : 'error'}
      showIcon
      title={`${inDoubt ? '刚才的修改可能没有保存' : '刚才的修改没有保存'}：${saveFailure}`}
      action={
        <div className="controls">
          <ActionButton
            size="small"
            uiRole="functional"
            onClick={() => void product.saveEdits().catch(() => {})}
          >
            再保存一次
          </ActionButton>
          <ActionButton size="small" onClick={() => void product.dropEdits()}>
            改用已保存的内容
          </ActionButton>
        </div>
      }
    />
  );
}
