import { Drawer } from 'antd';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { invokeInBackground } from '../../kit/command.ts';
import { type ImageProfile, usableImageProfiles } from '../../kit/image-profiles.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { FailedState, LoadingState } from '../../kit/page/index.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { useAnswer } from '../../kit/use-answer.ts';
import { openProduct, useProduct } from '../open-product/open-products.ts';
import { productName } from '../product-picker.tsx';
import { CheckPart } from './check/index.tsx';
import { ContentsPart } from './contents/index.tsx';
import type { Editor, EditorPart } from './editor.ts';
import { EditorBar } from './editor-bar.tsx';
import { ImagesPart } from './images/index.tsx';
import { partStates } from './part-states.ts';
import { planFacts } from './plan-facts.ts';
import { PublishingPart } from './publishing/index.tsx';
import { SkuSpecificationPlan } from './sku-plan/index.tsx';
import { StoreVisualStyleCard } from './store-style/index.tsx';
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
  const { job } = useProduct(openProduct(id));
  return (
    <Drawer
      className="plan-editor-drawer"
      title={job ? productName(job) : '方案设置'}
      open={open}
      onClose={close}
      size="min(1100px, 94vw)"
      destroyOnHidden
    >
      <PlanEditor id={id} close={close} navigate={navigate} />
    </Drawer>
  );
}

const PARTS: Record<EditorPart, { label: string; Part: (props: { editor: Editor }) => ReactNode }> = {
  contents: { label: '方案内容', Part: ContentsPart },
  images: { label: '图片规划', Part: ImagesPart },
  sku: { label: 'SKU规格', Part: ({ editor }) => <SkuSpecificationPlan product={editor.product} /> },
  style: { label: '店铺视觉', Part: ({ editor }) => <StoreVisualStyleCard product={editor.product} /> },
  publishing: { label: '图片与发布', Part: PublishingPart },
  check: { label: '检查与采用', Part: CheckPart },
};

function PlanEditor({ id, close, navigate }: Omit<Props, 'open'>) {
  const product = openProduct(id);
  const state = useProduct(product);
  const channels = useAnswer(id, readChannels).content;
  const [{ part, field }, go] = useState<{ part: EditorPart; field?: string }>({ part: 'check' });
  const content = useRef<HTMLDivElement>(null);

  useEffect(() => void product.read(), [product]);
  // Also when the same field is asked for again.
  useEffect(() => {
    if (field) document.getElementById(field)?.focus();
    else content.current?.scrollTo(0, 0);
  }, [part, field]);

  const { job, readFailure } = state;
  if (!job)
    return readFailure ? (
      <FailedState title="商品资料没有读取成功" reason={readFailure} retry={product.read} />
    ) : (
      <LoadingState text="正在读取商品资料…" />
    );
  const facts = planFacts({ job, unsaved: state.unsaved }, Boolean(channels?.length));
  const editor: Editor = {
    ...{ product, job, state, facts, channels, part },
    editable: state.editable && !facts.isAdopted,
    open: (part, field) => go({ part, field }),
    async navigate(...to) {
      const isOpened = await navigate(...to);
      if (isOpened) close();
      return isOpened;
    },
  };
  const { Part } = PARTS[part];
  return (
    <div className="plan-editor">
      <EditorBar editor={editor} />
      <nav aria-label="方案设置">
        {partStates(editor).map(({ part: listed, text, kind }) => (
          <button
            key={listed}
            type="button"
            aria-current={listed === part ? 'page' : undefined}
            onClick={() => go({ part: listed })}
          >
            {PARTS[listed].label}
            <StatusTag kind={kind}>{text}</StatusTag>
          </button>
        ))}
      </nav>
      <div ref={content} className="plan-editor-part page">
        <Part editor={editor} />
      </div>
    </div>
  );
}

/** The channels that the seller can choose for new images. There are none as long as images can't be made. */
async function readChannels(): Promise<ImageProfile[]> {
  const profiles = await invokeInBackground('sop.image_profiles', {}, READ_LIMIT);
  return usableImageProfiles(profiles as ImageProfile[]).filter(({ enabled }) => enabled !== false);
}
