/*
 * Offers two steps for SKU images that a service has made: writing a label into those that have
 * none, and reviewing the labels. Both send the plan's id in the background through takeStep and
 * then call follow, so that the card can go by the plan's new state. The corners that the seller
 * picks are held in this component alone and go out with the first step.
 */
import { Radio } from 'antd';
import { useState } from 'react';
import type { LabelRect } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { KIND_NAMES } from '../../../../contract/images/planned-image.ts';
import { type ActionButtonProps, RunButton } from '../../../kit/actions/index.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { Card } from '../../../kit/page/index.ts';
import { STEP_LIMIT } from '../../../kit/time-limit.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { distinctNames } from '../../photos/sku-names.ts';
import { duringStep, takeStep, useStep } from '../step-under-way.ts';
import './drawn.css';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  plan: ConnectorPlanView;
  /** Shows at once what has become of the images. */
  follow(): Promise<void>;
}

type Side = 'left' | 'right';
const SIDES = [
  { value: 'left', label: '左上角' },
  { value: 'right', label: '右上角' },
] satisfies { value: Side; label: string }[];

/** In pixels of the image. */
const MARK = { y: 30, width: 150, height: 58, font_size: 28, padding: 8 };
/**
 * In pixels, the distance of a left mark from the edge, and the least x of a right one.
 */
const EDGE = 30;
const USUAL_WIDTH = 1024;
/** The corner at the top right, where a service can have drawn its own mark. */
const TOP_RIGHT = 3;

/** Marks SKU images as made with AI, when a service has made them by tasks. Nobody sees this as long as there are none. */
export function AiLabels({ product, job, plan, follow }: Props) {
  const { id: plan_id, state, slots } = plan;
  const step = useStep(product);
  const [sides, choose] = useState<Record<string, Side>>({});
  const made = slots.filter(({ kind, asset, task_id }) => kind === 'sku' && asset && task_id);
  // This comes after the hooks, because React needs them called in the same order at each render.
  if (plan.v2 || state === 'accepted' || made.length === 0) return null;
  const names = distinctNames(job.form.skus ?? []);
  const nameOf = ({ sku_ids }: ConnectorSlotView) => names.get(sku_ids[0] ?? '') ?? KIND_NAMES.sku;
  // The first button needs at least one of these, the second needs none, so labels are written
  // before they are reviewed.
  const open = made.filter(({ asset }) => !asset?.auxiliary_label);
  // The seller's choice counts first. Without one, the mark goes to the right, unless the
  // service's mark is reported there.
  const sideOf = ({ id, provider_label_position }: ConnectorSlotView) =>
    sides[id] ?? (provider_label_position === TOP_RIGHT ? 'left' : 'right');

  const mark = async () => {
    // The hash and the place are taken from the same slot. The empty hash only satisfies the type,
    // since each slot here has an asset.
    const items = open.map(slot => ({
      slot_id: slot.id,
      expected_sha256: slot.asset?.sha256 ?? '',
      rect: placeOf(slot, sideOf(slot)),
    }));
    await invokeInBackground('sop.image_auxiliary_label', { plan_id, items }, STEP_LIMIT);
  };
  const review = async () => {
    await invokeInBackground('sop.image_auxiliary_label_review', { plan_id }, STEP_LIMIT);
  };
  // An empty `closed` leaves it to the step under way whether the button can be used. Any other
  // text disables it and is given as the reason; callers chain their reasons with ||, so the first
  // that applies is shown.
  const button = (
    take: () => Promise<void>,
    closed: string,
  ): ActionButtonProps & { run(): Promise<void> } => ({
    size: 'small',
    icon: null,
    ...(closed ? { disabled: true, disabledReason: closed } : duringStep(step)),
    run: () => takeStep(product, 'labelling', take).then(follow),
  });
  // Labels are written in these two states only. A review is also possible in manual_review.
  const isStopped = state === 'ready' || state === 'paused';
  return (
    <Card
      title="本地辅助标识（复用当前交付图）"
      actions={
        <>
          <RunButton
            {...button(mark, (open.length === 0 && '每张都有标识了') || (isStopped ? '' : '请先等图片做好'))}
          >
            写入本地辅助标识
          </RunButton>
          <RunButton
            {...button(
              review,
              (open.length > 0 && '请先写入标识') ||
                (made.every(({ review }) => review?.passed) && '标识已经复核') ||
                (isStopped || state === 'manual_review' ? '' : '请先等图片做好'),
            )}
          >
            复核标识
          </RunButton>
        </>
      }
    >
      <p className="hint">
        仅对已有SKU交付图写入黑字白底“AI生成”标识；不调用模型、不下载新图。标识写入后需单独复核，原服务商任务与原图保留。
      </p>
      {open.length > 0 && (
        <ul className="ai-labels">
          {open.map(slot => (
            <li key={slot.id}>
              {nameOf(slot)}
              <Radio.Group
                size="small"
                aria-label={`标识位置 ${nameOf(slot)}`}
                disabled={!isStopped || step !== undefined}
                options={SIDES}
                value={sideOf(slot)}
                onChange={({ target }) => choose({ ...sides, [slot.id]: target.value })}
              />
            </li>
          ))}
        </ul>
      )}
    </Card>
  );
}

/**
 * On the right, x is the width less the mark and 24 pixels: 1024 - 150 - 24 = 850. An image 180
 * wide would give 6, so x is raised to 30.
 */
function placeOf({ asset }: ConnectorSlotView, side: Side): LabelRect {
  const width = asset?.width ?? USUAL_WIDTH;
  return { x: side === 'left' ? EDGE : Math.max(EDGE, width - MARK.width - 24), ...MARK };
}
