import { Drawer } from 'antd';
import type { ReactNode } from 'react';
import { ClosedReasonContext } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { FailedState, LoadingState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { openProduct, useProduct } from '../open-product/open-products.ts';
import { productName } from '../product-picker.tsx';
import { CheckPart } from './check/index.tsx';
import { ContentsPart } from './contents/index.tsx';
import type { Editor, EditorPart } from './editor.ts';
import { ImagesPart } from './images/index.tsx';
import { NextSteps, Outcomes } from './next-steps.tsx';
import { partStates } from './part-states.ts';
import type { PlanFacts } from './plan-facts.ts';
import { PublishingPart } from './publishing/index.tsx';
import { whyClosed } from './shown-plan.ts';
import { SkuSpecificationPlan } from './sku-plan/index.tsx';
import { StoreVisualStyleCard } from './store-style/index.tsx';
import { useEditor } from './use-editor.ts';
import './plan-editor.css';

interface Props {
  /** Of the product's job. */
  id: string;
  open: boolean;
  close(): void;
  navigate: Navigate;
}

/** Everything that can be decided about a product's plan. It reads the product itself, so any page can open it. */
export function PlanEditorDrawer({ id, open, close, navigate }: Props) {
  const product = openProduct(id);
  const { readFailure } = useProduct(product);
  const editor = useEditor({ product, open, close, navigate });
  return (
    <Drawer
      className="plan-editor-drawer"
      title={editor ? <Title editor={editor} /> : '方案设置'}
      extra={editor && <NextSteps editor={editor} />}
      open={open}
      onClose={close}
      size="min(1100px, 94vw)"
      destroyOnHidden
    >
      {editor && (
        <ClosedReasonContext value={whyClosed(editor.state)}>
          <Content editor={editor} />
        </ClosedReasonContext>
      )}
      {!editor && readFailure && (
        <FailedState title="商品资料没有读取成功" reason={readFailure} retry={product.read} />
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

const PARTS: Record<EditorPart, { label: string; Part: (props: { editor: Editor }) => ReactNode }> = {
  contents: { label: '方案内容', Part: ContentsPart },
  images: { label: '图片规划', Part: ImagesPart },
  sku: { label: 'SKU规格', Part: ({ editor }) => <SkuSpecificationPlan product={editor.product} /> },
  style: { label: '店铺视觉', Part: ({ editor }) => <StoreVisualStyleCard product={editor.product} /> },
  publishing: { label: '图片与发布', Part: PublishingPart },
  check: { label: '检查与采用', Part: CheckPart },
};

function Content({ editor }: { editor: Editor }) {
  const { part, open } = editor;
  const { Part } = PARTS[part];
  return (
    <div className="plan-editor">
      <nav aria-label="方案设置">
        {partStates(editor).map(({ part: listed, text, kind }) => (
          <button
            key={listed}
            type="button"
            aria-current={listed === part ? 'page' : undefined}
            onClick={() => open(listed)}
          >
            {PARTS[listed].label}
            <StatusTag kind={kind}>{text}</StatusTag>
          </button>
        ))}
      </nav>
      {/* Each part begins at its top. */}
      <div key={part} className="plan-editor-part page">
        <Part editor={editor} />
      </div>
      <Outcomes editor={editor} />
    </div>
  );
}
