/*
 * Lays out what one plan records about its making: model and rights, counts and style, earlier
 * plans, a table of pictures and the service's answers to failed requests. It changes nothing and
 * works from its props, apart from asking whether payment is simulated. The slots are numbered
 * once by `picturesOf`, and that list feeds the table and the diagnostics, so a number means the
 * same picture in both. The small functions at the end turn raw values into the texts shown.
 */
import { Table } from 'antd';
import { isDrawnHere, isPaidFor, timesPaid } from '../../../../contract/images/costs.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import type { RightsStatus } from '../../../../contract/images/rights.ts';
import { isFilled } from '../../../../contract/payload.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { profileDisplayName } from '../../../kit/image-channels.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { shortTime } from '../../../kit/short-time.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { type NumberedPicture, picturesOf } from '../numbered-pictures.ts';
import type { WallFrame } from '../wall.tsx';
import { isPart } from './images-to-redo.ts';
import { deriveImagePlanView, type ImagePlanView } from './status-of-all-images.ts';
import { pictureState } from './status-of-one-image.ts';
import './details.css';

const UNKNOWN = '系统无法自动验证';
/**
 * The record must cover the whole of `RightsStatus`, so a new status doesn't pass the type check
 * until it has a text here.
 */
const LICENSES: Record<RightsStatus, string> = {
  verified: '已核实',
  restricted: '受限',
  unverified: '待核实',
  unknown: UNKNOWN,
};

interface Props {
  plan: ConnectorPlanView;
  view: ImagePlanView;
  /** All plans of the product, this one among them. */
  plans: ConnectorPlanView[];
  /** The images as the wall shows them. */
  frames: WallFrame[];
}

/** All that is known about how the images are made. Rarely needed. */
export function ProductionDetails({ plan, view, plans, frames }: Props) {
  const { model_info: model, license_registry_binding: rights, count_contract, slots } = plan;
  // Plans without a count contract simply lose that line. The groups below it come from `view` and
  // are shown regardless.
  const counts = count_contract?.final_delivery;
  const style = styleOf(plan);
  const isSimulated = useSimulation();
  const others = plans.filter(({ id }) => id !== plan.id);
  // Holds the parts painted for an image as well as the images themselves, which is why the table
  // asks `isPart`. One paid picture among them is enough to show the model instead of the note
  // about local drawing.
  const pictures = picturesOf(slots);
  const answered = pictures.filter(({ picture }) => picture.provider_diagnostic);
  return (
    <div className="production-details">
      <section>
        <h3>模型、许可与参考图权利</h3>
        {pictures.some(({ picture }) => isPaidFor(picture.production)) ? (
          <p>
            模型名称：{known(model.model_name)} · 版本：{known(model.model_version)} · 连接器版本：
            {model.connector_version} · 平台账号/商用授权：{LICENSES[rights.snapshot.commercial_use_status]}
          </p>
        ) : (
          <p>用商品照片在本机绘制，没有使用图片模型</p>
        )}
        <p className="hint">
          参考图使用权：请确保你对所上传和使用的图片拥有合法使用权；该提醒不阻塞图片规划、生产或验收。
        </p>
      </section>
      <section>
        <h3>数量与风格</h3>
        {counts && (
          <p>
            数量合同：主图 {counts.main} · 详情 {counts.detail} · SKU {counts.sku} · 共 {counts.total}{' '}
            张（不含质检缩略图、返工记录和历史中间任务）
          </p>
        )}
        {style && <p>整套视觉风格：{style}</p>}
        {view.groups.map(({ name, total, counts, passthrough, retries }) => (
          <p key={name}>
            {name} {total} 张：{counts.completed} 张已通过 · 原图直用 {passthrough} 张 · 重做 {retries} 次
          </p>
        ))}
      </section>
      {others.length > 0 && (
        <section>
          <h3>以前的制作</h3>
          {others.map(other => {
            // `view` belongs to the current plan only, so an earlier plan needs its own derivation
            // for its state.
            const { state } = deriveImagePlanView(other);
            return (
              <p key={other.id}>
                {shortTime(other.created_at)} · {profileDisplayName(other.profile)} ·{' '}
                {timesPaid(other.paid_images, isSimulated)}{' '}
                <StatusTag kind={state.kind}>{state.text}</StatusTag>
              </p>
            );
          })}
        </section>
      )}
      <Table<NumberedPicture<ConnectorSlotView>>
        size="small"
        rowKey={({ picture }) => picture.id}
        pagination={false}
        scroll={{ y: 320 }}
        dataSource={pictures}
        columns={[
          { title: '图片', width: 72, render: (_, { number }) => number },
          {
            title: '用途',
            render: (_, { picture: slot, number }) => {
              // A part goes by its own label. The frame found by number below would give it the
              // name of an image on the wall.
              if (isPart(plan, slot)) return slot.label;
              // Numbers begin at 1 and frames at 0, so picture 3 takes `frames[2]`. This relies on
              // `frames` having the order of the numbered pictures.
              const name = frames[number - 1]?.name;
              // Some tasks begin with the name already.
              return [name, slot.main_decision_task?.replace(`${name}：`, '')].filter(Boolean).join(' · ');
            },
          },
          {
            title: '状态',
            width: 100,
            render: (_, { picture }) => {
              const { text, kind } = pictureState(plan, picture);
              return <StatusTag kind={kind}>{text}</StatusTag>;
            },
          },
          {
            title: '制作方式',
            width: 100,
            render: (_, { picture }) => methodName(picture.production),
          },
          {
            title: '检查',
            // Without a review the cell stays empty, which differs from a failed one: that lists
            // its issues in the seller's words. Issues of a passed review aren't shown.
            render: (_, { picture: { review } }) =>
              review && (review.passed ? '通过' : review.checks.issues.map(sellerText).join('；')),
          },
          {
            title: '重做',
            width: 72,
            align: 'right',
            render: (_, { picture }) => `${picture.quality_retries} 次`,
          },
        ]}
      />
      {answered.length > 0 && (
        <section>
          <h3>服务诊断记录</h3>
          {answered.map(({ picture, number }) => (
            <Diagnostic key={picture.id} slot={picture} number={number} />
          ))}
        </section>
      )}
    </div>
  );
}

/** What the service has said about a request that gave no image. */
function Diagnostic({ slot, number }: { slot: ConnectorSlotView; number: number }) {
  // The request number can be in the diagnostic or on the slot. The diagnostic's comes first, and
  // an empty one falls through to the slot's, because `||` is used there and not `??`.
  const { label, provider_diagnostic: diagnostic, provider_request_id } = slot;
  // The caller has filtered already, but the type still allows null, and the destructuring below
  // would throw on it.
  if (!diagnostic) return null;
  const { model_id, http_status, provider_code, provider_message, category_label, next_action } = diagnostic;
  return (
    <p>
      {number}. {label}：{category_label} · 模型 {known(model_id)} · HTTP状态 {http_status ?? '未返回'}
      ；错误码：
      {provider_code ?? '未返回'}；{provider_message ?? '未返回'} · 请求编号{' '}
      {diagnostic.provider_request_id || provider_request_id || '未返回'}
      <small> {sellerText(next_action)}</small>
    </p>
  );
}

function methodName(production: ConnectorSlotView['production']): string {
  // Has to be asked before payment: the last line knows only two outcomes, and would call a
  // picture that was drawn here either generated or an unchanged photo.
  if (isDrawnHere(production)) return '本机绘制';
  return isPaidFor(production) ? '模型生成' : '原图直用';
}

/**
 * Returns an empty string when no direction is filled in, and the caller then leaves out the whole
 * paragraph.
 */
function styleOf({ visual_dna }: ConnectorPlanView): string {
  const direction = visual_dna?.suite_visual_direction;
  return isFilled(direction) ? String(direction) : '';
}

/**
 * Replaces blank text and the bare word "unknown", in any case and with spaces around it. "
 * Unknown " becomes the fallback, while "unknown-v2" stays as it is, since the pattern must match
 * the whole text.
 */
function known(text: string): string {
  return /^\s*(unknown)?\s*$/i.test(text) ? UNKNOWN : text;
}
