/*
 * Lists the slots of a one-click set, each with its picture or a word on its progress, the
 * seller's choices, its title and a warning. Places decides once for the whole list whether
 * choices are open, and its helpers then each work on a single slot. What the seller wants is read
 * from the shared state and changed through `own`. Only the id of the enlarged image is kept here,
 * where the pictures set it and LargePhotos reads it.
 */
import { LoadingOutlined } from '@ant-design/icons';
import { Tooltip } from 'antd';
import { useState } from 'react';
import { isAccepted, type OneclickSet, type OneclickSlot } from '../../../../contract/images/oneclick-set.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { LargePhotos } from '../../../kit/large-photos.tsx';
import { StatusTag } from '../../../kit/state-colors.tsx';
import type { SetProps } from './open-sets.ts';
import { awaitsSample, canChoose, isEditing, isFinished, isWanted } from './set-phases.ts';
import { canEdit, canRedo } from './spending-limits.ts';

interface Props extends SetProps {
  /** The images can only be looked at. */
  isClosed: boolean;
  /** Opens the drawer in which a part of an image is changed. */
  change(slot: string): void;
}

/** The ten images. Each has its place from the beginning, and what can be done with it appears beside it. */
export function Places({ isClosed, ...props }: Props) {
  // Null when nothing is enlarged. The id must equal a key in the photos given to LargePhotos.
  // That list leaves out slots without image_path, and Picture offers no enlarging for those
  // either.
  const [large, enlarge] = useState<string | null>(null);
  const { state, set } = props;
  const { slots } = set;
  // Both the caller and the set must allow choices. Otherwise a tag for work in progress takes
  // their place, and Fault shows the whole reason instead of pointing to a button that isn't
  // there.
  const areOpen = !isClosed && canChoose(set);
  return (
    <>
      <ol className="oneclick-places">
        {slots.map(slot => (
          <li key={slot.id} data-unwanted={isFinished(slot) && !isWanted(slot, state)}>
            <Picture slot={slot} isNext={set.working || awaitsSample(set)} enlarge={() => enlarge(slot.id)} />
            <div className="oneclick-choices">
              {areOpen ? (
                <Choices {...props} slot={slot} />
              ) : (
                slot.image_path &&
                slot.working && <StatusTag kind="info">{isEditing(set) ? '修改中' : '检查中'}</StatusTag>
              )}
            </div>
            <p title={slot.title}>
              <small>{slot.order}</small> {slot.title}
            </p>
            <Fault slot={slot} set={set} hasButton={areOpen && canRedo(set)} />
          </li>
        ))}
      </ol>
      <LargePhotos
        photos={slots.flatMap(({ id, image_path }) => (image_path ? { key: id, path: image_path } : []))}
        shown={large}
        show={enlarge}
      />
    </>
  );
}

interface PictureProps {
  slot: OneclickSlot;
  /** It is made sooner or later, so its place only waits. */
  isNext: boolean;
  enlarge(): void;
}

function Picture({ slot, isNext, enlarge }: PictureProps) {
  const { order, title, preview, image_path, state, working, blocking_reason, versions = [] } = slot;
  // A path alone isn't enough: without a preview, the place falls through to the words below.
  if (image_path && preview)
    return (
      <button type="button" className="oneclick-place" aria-label={`放大第 ${order} 张`} onClick={enlarge}>
        <img src={preview} alt={title || `第${order}张`} draggable={false} />
      </button>
    );
  // The order of the cases counts: a slot being worked on shows that even if its state is
  // 'blocked'. The last case leaves the place empty while isNext is true. After that, earlier
  // versions tell a failed remake from an image that was never made.
  return (
    <div className="oneclick-place">
      {working ? (
        <>
          <LoadingOutlined aria-hidden />
          生成中
        </>
      ) : state === 'blocked' ? (
        `不制作${blocking_reason ? `：${blocking_reason}` : ''}`
      ) : (
        !isNext && (versions.length > 0 ? '没有重新做好' : '没有制作')
      )}
    </div>
  );
}

/** What the seller decides about an image. What can't be done now isn't there. */
function Choices({ own, state, set, slot, change }: Omit<Props, 'isClosed'> & { slot: OneclickSlot }) {
  const { order, versions = [] } = slot;
  const isThere = isFinished(slot);
  const isWantedNow = isWanted(slot, state);
  // Shared by both buttons. An unfinished image can be neither wanted nor refused, and that reason
  // comes first. For a finished one, only a click still being handled disables them.
  const closed = {
    disabled: !isThere || state.doing !== undefined,
    disabledReason: isThere ? '正在处理，请稍候' : '这张图片没有做好，不会放进商品',
  };
  const isChangeable = isThere && canEdit(set);
  const fault = faultOf(slot);
  // Number(isThere) is 1 or 0, so a finished image needs at least two versions before there is one
  // to choose, while an unfinished one needs only one. A single version of a finished image shows
  // the last button only if it can be changed.
  return (
    <>
      <fieldset aria-label={`第 ${order} 张`}>
        {[true, false].map(wanted => (
          <ActionButton
            key={String(wanted)}
            size="small"
            icon={null}
            aria-label={`第 ${order} 张${wanted ? '要' : '不要'}`}
            aria-pressed={isWantedNow === wanted}
            data-wanted={wanted}
            {...closed}
            onClick={() => own.select(slot.id, wanted)}
          >
            {wanted ? '要' : '不要'}
          </ActionButton>
        ))}
      </fieldset>
      {isThere && canRedo(set) && (
        <Tooltip title={fault}>
          <ActionButton
            type="text"
            size="small"
            icon={null}
            aria-label={`重做第 ${order} 张`}
            data-advised={fault !== ''}
            disabled={state.doing !== undefined}
            disabledReason="正在处理，请稍候"
            onClick={() => void own.redo(slot.id)}
          >
            重做
          </ActionButton>
        </Tooltip>
      )}
      {(isChangeable || versions.length > Number(isThere)) && (
        <ActionButton
          type="text"
          size="small"
          icon={null}
          aria-label={isChangeable ? `改第 ${order} 张` : `选第 ${order} 张的版本`}
          onClick={() => change(slot.id)}
        >
          {isChangeable ? '改这里' : '选版本'}
        </ActionButton>
      )}
    </>
  );
}

function faultOf({ blocking_reason, review_warning }: OneclickSlot): string {
  // A review warning goes before a blocking reason, and an empty one counts as absent. Callers
  // take an empty result to mean that there is no fault.
  return sellerText(review_warning || blocking_reason || '');
}

interface FaultProps {
  slot: OneclickSlot;
  set: OneclickSet;
  /** The button that makes the image again has its reason. */
  hasButton: boolean;
}

function Fault({ slot, set, hasButton }: FaultProps) {
  // Tested first, so an unclear check is shown even for an unfinished image or an accepted set,
  // where the next line would hide the other warnings.
  if (slot.check_unclear) return <small className="oneclick-warning">检查结果未知</small>;
  if (!isFinished(slot) || isAccepted(set)) return null;
  // The seller checks a sample themselves.
  if (slot.state === 'checking' && !set.working && !awaitsSample(set))
    return <small className="oneclick-warning">还没有检查</small>;
  const fault = faultOf(slot);
  if (!fault) return null;
  // Beside a redo button the advice is short, and the whole fault is in the title. Without that
  // button, the fault itself is the text.
  return (
    <small className="oneclick-warning" title={fault}>
      {hasButton ? '这张图有问题，建议点重做' : fault}
    </small>
  );
}
