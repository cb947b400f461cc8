/*
 * Lays out the main images of a link, each with its number, a reminder if there is one, and one
 * thing to do next. The image shown is the slot's own, even when a change waits; the change only
 * alters what stands at the foot. There the seller gets the next step, the state of the change, or
 * a way to the band that decides about it.
 */
import { Tooltip } from 'antd';
import { memo } from 'react';
import type { ImageEntry } from '../../../contract/rounds/state.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { CHANGE_TAGS, NextStepButton, PlacedImage, type PlaceProps } from '../image-place.tsx';
import { goTo, newImagePlace } from '../places.ts';
import { useRound } from '../use-round.ts';

/** The main images of a link in one row, in the order of the listing. */
export function LinkImages({ linkId }: { linkId: string }) {
  const { slots, order } = useRound(({ images }) => images.links[linkId] as ImageEntry);
  const changes = useRound(({ manual_changes }) => manual_changes[linkId]?.images);
  return (
    <ol className="round-images">
      {order.map(id => {
        // The order list decides the sequence, and an id without a slot is skipped.
        const slot = slots.find(({ slot_id }) => slot_id === id);
        const change = changes?.find(({ slot_id }) => slot_id === id);
        return slot && <Place key={id} linkId={linkId} slot={slot} change={change} />;
      })}
    </ol>
  );
}

/**
 * With memo, a place is only drawn again when its slot or change is another object, not whenever
 * the row is.
 */
const Place = memo(({ linkId, slot, change }: PlaceProps) => {
  const { display_index, label, similarity_reminder, notice } = slot;
  // The tag has room for one word, and similarity goes before the notice. With both set it says
  // “相似”, while the tooltip and the label hold both texts.
  const reminder = [similarity_reminder, notice].filter(Boolean).join('；');
  return (
    <li>
      <PlacedImage linkId={linkId} slot={slot} />
      {reminder && (
        <Tooltip title={reminder}>
          <StatusTag className="round-image-reminder" kind="warning" aria-label={reminder}>
            {similarity_reminder ? '相似' : '提示'}
          </StatusTag>
        </Tooltip>
      )}
      <div className="round-image-foot">
        <span title={label}>{`图片${display_index}`}</span>
        {change ? (
          <ToChange linkId={linkId} slot={slot} change={change} />
        ) : (
          <NextStepButton linkId={linkId} slot={slot} />
        )}
      </div>
    </li>
  );
});

/** The seller decides about a new image in its band, which can be out of sight. */
function ToChange({ linkId, slot, change }: Required<PlaceProps>) {
  // Without a version there is nothing to adopt yet, so the state of the request stands here
  // instead of a button.
  if (!change.version_id) return <span>{CHANGE_TAGS[change.request.state][0]}</span>;
  // The position 'nearest' scrolls no further than needed, and not at all when the band is already
  // in view.
  return (
    <ActionButton
      type="text"
      size="small"
      icon={null}
      aria-label={`去采用图片${slot.display_index}`}
      onClick={() => goTo(newImagePlace(linkId, slot.slot_id), 'nearest')}
    >
      去采用
    </ActionButton>
  );
}
