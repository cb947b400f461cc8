import { Drawer, Image, Input } from 'antd';
import { useId, useState } from 'react';
import type { OneclickSet, OneclickSlot } from '../../../../../contract/images/oneclick-set.ts';
import { ActionButton, useFocusAfter, useFocusInPlace } from '../../../../kit/actions/index.ts';
import { Duration } from '../../../../kit/duration.tsx';
import { localImageUrl } from '../../../../kit/local-image.ts';
import { usePageState } from '../../../../kit/page-state.ts';
import type { Outcome } from '../../../open-product/index.ts';
import { OutcomeLine } from '../../../outcome-line.tsx';
import { canEdit } from '../spending-limits.ts';
import type { Region } from './region.ts';
import { RegionPicker } from './region-picker.tsx';
import './edit.css';

/** What the seller wants changed. Without a region, it is about the whole image. */
export interface LocalEdit {
  instruction: string;
  region?: Region;
}

interface Props {
  set: OneclickSet;
  /** The image that is open. */
  slot: OneclickSlot;
  /** An edit is under way. It goes on when the drawer is closed. */
  busy: boolean;
  /** The image in full, as a data URL. Until it is there, the small version stands for it. */
  original?: string;
  /** How the last edit has failed. */
  failure?: Outcome;
  submit(edit: LocalEdit): unknown;
  choose(version_id: string): unknown;
  close(): void;
}

const NOTHING: LocalEdit = { instruction: '' };

/** Changes a part of a finished image, or takes one of its earlier versions again. */
export function EditDrawer({ close, ...props }: Props) {
  const { set, slot } = props;
  const { id, order, title, versions = [] } = slot;
  const [isOpen, setOpen] = useState(true);
  // A new version takes the form away, with the button that had the focus.
  const panel = useFocusInPlace('edit-drawer');
  // While an edit runs, the page has no button for another one.
  useFocusAfter();
  const leave = () => setOpen(false);
  return (
    <Drawer
      panelRef={panel}
      open={isOpen}
      size="min(960px, 94vw)"
      title={`局部修改 · ${order} ${title}`}
      onClose={leave}
      afterOpenChange={isOpen =>
        isOpen ? panel.current?.querySelector('textarea')?.focus({ preventScroll: true }) : close()
      }
    >
      <OpenImage
        {...props}
        // What the seller has written waits for them until there is an image with it.
        key={versions.length}
        place={`oneclick.edit:${set.set_id}:${id}:${versions.length}`}
        leave={leave}
      />
    </Drawer>
  );
}

function OpenImage({
  place,
  set,
  slot,
  busy,
  original,
  failure,
  submit,
  choose,
  leave,
}: Omit<Props, 'close'> & { place: string; leave(): void }) {
  const [edit, keep] = usePageState(place, NOTHING);
  const id = useId();
  const instruction = edit.instruction.trim();
  const obstacle = busy ? '' : whyNoEdit(set, slot);
  // Another version is there at once.
  const since = busy && set.working ? set.begun_at : undefined;
  return (
    <div className="edit">
      <RegionPicker
        image={original || slot.preview || slot.versions?.at(-1)?.preview}
        name={slot.title}
        disabled={busy || obstacle !== ''}
        region={obstacle ? undefined : edit.region}
        choose={region => keep(edit => ({ ...edit, region }))}
      />
      <div>
        {obstacle ? (
          <p>{obstacle}</p>
        ) : (
          <>
            <label htmlFor={id}>要改什么</label>
            <Input.TextArea
              id={id}
              rows={3}
              disabled={busy}
              value={edit.instruction}
              onChange={({ target }) => keep(edit => ({ ...edit, instruction: target.value }))}
            />
            <p className="hint">可选：在图片上拖框指定位置；未拖框时修改整张图。</p>
          </>
        )}
        <div className="controls">
          {!obstacle && (
            <ActionButton
              type="primary"
              uiRole="primary"
              loading={busy}
              disabled={!instruction && !busy}
              disabledReason="请先写要改什么"
              onClick={() => void submit({ ...edit, instruction })}
            >
              {since ? <Running since={since} /> : '提交局部修改'}
            </ActionButton>
          )}
          <ActionButton onClick={leave}>关闭</ActionButton>
          {!obstacle && (
            <span className="hint">
              {since ? '可以关闭，不会中断' : `约 ${set.edit_cny.toFixed(2)} 元 · 1 分钟`}
            </span>
          )}
        </div>
        <OutcomeLine outcome={busy ? undefined : failure} />
        <Versions slot={slot} busy={busy} choose={choose} />
      </div>
    </div>
  );
}

/** Why the image can't be changed now. */
function whyNoEdit(set: OneclickSet, { image_path }: OneclickSlot): string {
  if (!image_path) return '这张图片没有重新做好，可以选用原来的版本。';
  if (set.recovery_check) return '有请求还没有结果，请先在“一键主图”里处理。';
  return canEdit(set) ? '' : '剩下的费用不够再改一次。';
}

function Running({ since }: { since: string }) {
  return (
    <>
      正在修改 · 已用 <Duration since={Date.parse(since)} />
    </>
  );
}

function Versions({ slot, busy, choose }: Pick<Props, 'slot' | 'busy' | 'choose'>) {
  const { versions = [], active_version_id } = slot;
  if (versions.length === 0) return null;
  return (
    <ul className="edit-versions">
      {versions.map(({ version_id, cost_cny, preview, image_path }, index) => {
        const isCurrent = version_id === active_version_id;
        return (
          <li key={version_id}>
            <span>
              {preview && (
                <Image
                  src={preview}
                  alt={`版本${index + 1}`}
                  preview={{ src: image_path && localImageUrl(image_path), actionsRender: () => null }}
                />
              )}
            </span>
            <ActionButton
              size="small"
              aria-pressed={isCurrent}
              disabled={busy}
              disabledReason="正在修改这张图，请稍候"
              onClick={() => void (isCurrent || choose(version_id))}
            >
              版本 {index + 1} · {isCurrent ? '当前' : '选用'}
            </ActionButton>
            <small>{cost_cny === undefined ? '费用未知' : `${cost_cny.toFixed(2)} 元`}</small>
          </li>
        );
      })}
    </ul>
  );
}
