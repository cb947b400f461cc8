import { Drawer } from 'antd';
import { type ReactNode, useEffect, useState } from 'react';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { ClosedReasonContext } from '../../kit/actions/index.ts';
import { EmptyState, FailedState, LoadingState } from '../../kit/page/index.ts';
import { startPolling } from '../../kit/polling.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { PLAN_PLACE } from '../generate-plan.ts';
import { useProduct } from '../open-product/open-products.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { productName } from '../products.ts';
import { WorkLine } from '../work-line.tsx';
import { CheckPart } from './check/index.tsx';
import { ContentsPart } from './contents/index.tsx';
import { type Editor, type EditorPart, type Opened, type Place, useEditor, whyClosed } from './editor.ts';
import { ImagesPart } from './images/index.tsx';
import { openParts } from './part-states.ts';
import type { PlanFacts } from './shown-plan.ts';
import { SkuPart } from './sku/index.tsx';
import { StepButtons } from './step-buttons.tsx';
import { StylePart } from './style/index.tsx';
import './plan-editor.css';

const POLL_MS = 5000;
const TITLE = '方案设置';

type PartProps = { editor: Editor; plan: ProductPlan };
/** Some parts have something to say before there is a plan. */
type Part = { label: string } & (
  | { Part(props: Pick<PartProps, 'editor'>): ReactNode }
  | { PlanPart(props: PartProps): ReactNode }
);

const PARTS: Record<EditorPart, Part> = {
  contents: { label: '方案内容', Part: ContentsPart },
  images: { label: '图片规划', PlanPart: ImagesPart },
  sku: { label: 'SKU规格', PlanPart: SkuPart },
  style: { label: '店铺视觉', Part: StylePart },
  check: { label: '店铺与检查', PlanPart: CheckPart },
};

interface Props extends Opened {
  /** On other pages than the plan's own: the button that leads there. */
  way?: ReactNode;
}

/** Everything that can be decided about a product's plan. Any page can open it: it reads the product itself. */
export function PlanEditorDrawer({ way, ...opened }: Props) {
  const { product, place, go } = opened;
  const { readFailure } = useProduct(product);
  const editor = useEditor(opened);
  const isOpen = place !== undefined;
  // What was shown last stays on screen while the drawer closes.
  const [shown, show] = useState<Place>({ part: 'check' });
  if (place && place !== shown) show(place);
  useEffect(
    () => (isOpen ? startPolling({ everyMs: () => POLL_MS, read: product.read }) : undefined),
    [isOpen, product],
  );
  return (
    <Drawer
      className="plan-editor-drawer"
      title={editor ? <Title editor={editor} /> : TITLE}
      // What is open, and the step that settles it, stay in sight while the seller scrolls.
      extra={
        editor && (
          <div className="controls">
            {way}
            <StepButtons editor={editor} />
          </div>
        )
      }
      open={isOpen}
      onClose={() => go()}
      size="min(1100px, 94vw)"
      destroyOnHidden
    >
      {editor && (
        <ClosedReasonContext value={whyClosed(editor.state)}>
          <Content editor={editor} place={shown} />
        </ClosedReasonContext>
      )}
      {!editor && readFailure && (
        <FailedState title="没能读到商品资料" reason={readFailure} retry={product.read} />
      )}
      {!editor && !readFailure && <LoadingState text="正在读取商品资料…" />}
    </Drawer>
  );
}

function Title({ editor: { job, facts } }: { editor: Editor }) {
  return (
    <div className="plan-editor-title">
      <span>{productName(job)}</span>
      <PlanState {...facts} />
    </div>
  );
}

function PlanState({ record, isAdopted, isOtherStrategy }: PlanFacts) {
  const { state } = record;
  if (isOtherStrategy) return <StatusTag kind="warning">待重做</StatusTag>;
  if (!state) return <StatusTag kind="neutral">还没有方案</StatusTag>;
  return <StatusTag kind={isAdopted ? 'success' : 'warning'}>{state}</StatusTag>;
}

function Content({ editor, place }: { editor: Editor; place: Place }) {
  const { part } = place;
  const open = openParts(editor);
  useEffect(() => {
    if (place.field) focusField(place.field);
  }, [place]);
  return (
    <div className="plan-editor">
      <nav aria-label={TITLE}>
        {(Object.keys(PARTS) as EditorPart[]).map(listed => (
          <button
            key={listed}
            type="button"
            aria-current={listed === part ? 'page' : undefined}
            onClick={() => editor.open(listed)}
          >
            {PARTS[listed].label}
            {open[listed] && <StatusTag kind="warning">{open[listed]}</StatusTag>}
          </button>
        ))}
      </nav>
      {/* Each part begins at its top. */}
      <div key={part} className="plan-editor-part page">
        <OpenPart editor={editor} {...PARTS[part]} />
      </div>
      <LastStep editor={editor} />
    </div>
  );
}

function OpenPart({ editor, ...view }: { editor: Editor } & Part) {
  const { plan, isOtherStrategy } = editor.facts;
  if ('Part' in view) return <view.Part editor={editor} />;
  if (plan) return <view.PlanPart editor={editor} plan={plan} />;
  const title = isOtherStrategy ? '方案待重做' : '还没有方案';
  return <EmptyState title={title} text="请先生成商品方案。" />;
}

/** Of several, it is the first that the seller can use. */
function focusField(id: string): void {
  const field = document.getElementById(id);
  const first = field?.querySelector<HTMLElement>(':is(input, button):not(:disabled)');
  (first ?? field)?.focus();
}

/** What runs now, or how the last step has ended. It is below the content, so that nothing moves when it appears. */
function LastStep({ editor: { product, state } }: { editor: Editor }) {
  const { work, outcomes } = state;
  const outcome = outcomes[PLAN_PLACE];
  if (!work && !outcome) return null;
  return (
    <footer className="plan-editor-outcomes">
      {work ? <WorkLine product={product} work={work} /> : <OutcomeLine outcome={outcome} />}
    </footer>
  );
}
