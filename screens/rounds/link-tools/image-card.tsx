/*
 * Shows one main image of a link together with the ways to change it. The card takes its slot out
 * of the full list by position, because the menu needs the neighbours to know which moves make
 * sense. A pending change is handed down to the version display, the next step and the menu, and
 * alters what they offer. Clicks become requests on the open round, and the cards are drawn from
 * that round's state, not from a copy kept here.
 */
import { Select } from 'antd';
import type { ImageChange, ImageEntry, ImageSlot } from '../../../contract/rounds/state.ts';
import { RowMenu } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { useIsClosed } from '../closed-reason.ts';
import { CHANGE_TAGS, NextStepButton, PlacedImage } from '../image-place.tsx';
import { LinkButton } from '../link-button.tsx';
import { canQueryFirst, canRestoreAi, movedOrder } from '../main-images.ts';
import { useOpenRound } from '../use-round.ts';

interface Props {
  linkId: string;
  /** All images of the link, and which of them this is. */
  slots: readonly ImageSlot[];
  /**
   * Counts from zero within the slots, which must stand in the order shown: 0 hides the step up,
   * and the last index hides the step down.
   */
  place: number;
  /** A new image for this place, which isn't adopted yet. */
  change: ImageChange | undefined;
}

/** A main image with all that can be done with it. */
export function ImageCard({ linkId, slots, place, change }: Props) {
  const round = useOpenRound();
  // The cast hides an undefined slot, so a place outside the list would throw on the next line.
  const slot = slots[place] as ImageSlot;
  const { slot_id, display_index, similarity_reminder, notice } = slot;
  const name = `图片${display_index}`;
  // Empty reminders are dropped first, so that the separator stands only between two real ones and
  // the paragraph vanishes when there are none.
  const reminders = [similarity_reminder, notice].filter(Boolean);
  return (
    <section className="link-image-card" aria-label={name}>
      <header>
        <h3>{name}</h3>
        <Versions linkId={linkId} slot={slot} change={change} />
      </header>
      <div className="link-image-body">
        <PlacedImage linkId={linkId} slot={slot} />
        <div className="link-image-actions">
          <NextStepButton linkId={linkId} slot={slot} change={change} />
          <LinkButton
            aria-label={`换图 ${name}`}
            run={() => round.act('v2_image_manual_replace', { link_id: linkId, slot_id })}
          >
            换图
          </LinkButton>
          <MoreMenu linkId={linkId} slots={slots} place={place} change={change} />
        </div>
      </div>
      {reminders.length > 0 && (
        <p className="hint" data-warning>
          {reminders.join('；')}
        </p>
      )}
    </section>
  );
}

interface VersionsProps extends Pick<Props, 'linkId' | 'change'> {
  slot: ImageSlot;
}

/** Which of several images is used, or what has become of a new one. Otherwise what the image shows. */
function Versions({ linkId, slot, change }: VersionsProps) {
  const isClosed = useIsClosed();
  const round = useOpenRound();
  const { slot_id, display_index, label, versions, current_version_id } = slot;
  // A pending change comes before the history. While there is one, the tag tells its state and no
  // other version can be picked here.
  if (change) {
    const [text, tone] = CHANGE_TAGS[change.request.state];
    return (
      <>
        <span className="hint">{label}</span>
        <StatusTag kind={tone}>{text}</StatusTag>
      </>
    );
  }
  // With one version or none there is nothing to choose. From two on, the label moves into the
  // tooltip of the list.
  if (versions.length < 2) return <span className="hint">{label}</span>;
  return (
    <Select
      size="small"
      aria-label={`图片${display_index}历史版本`}
      title={label}
      value={current_version_id}
      options={versions.map(({ version_id, source }, index) => ({
        value: version_id,
        label: `第 ${index + 1} 版 · ${source === 'seller' ? '自己的图' : 'AI图'}`,
      }))}
      disabled={isClosed}
      onChange={version_id =>
        void round.act('v2_image', { link_id: linkId, operation: 'switch', slot_id, version_id })
      }
    />
  );
}

function MoreMenu({ linkId, slots, place, change }: Props) {
  const isClosed = useIsClosed();
  const round = useOpenRound();
  const slot = slots[place] as ImageSlot;
  const image = { link_id: linkId, slot_id: slot.slot_id };
  // A second click moves the image on from where the first one has brought it.
  const move = (by: 1 | -1) =>
    round.act('v2_image', () => ({
      link_id: linkId,
      operation: 'reorder' as const,
      slot_order: movedOrder(round.state().round?.images.links[linkId] as ImageEntry, slot.slot_id, by),
    }));
  // The labels also serve as menu keys, so no two may be alike. Of three images, place 0 gets only
  // the step down, place 1 both steps and place 2 only the step up.
  const items = [
    { label: '上移', isOpen: place > 0, run: () => move(-1) },
    { label: '下移', isOpen: place < slots.length - 1, run: () => move(1) },
    {
      label: '恢复AI图',
      isOpen: canRestoreAi(slot),
      run: () => round.act('v2_image', { ...image, operation: 'restore_ai' }),
    },
    {
      label: '查询首次结果',
      isOpen: canQueryFirst(slot, change),
      run: () => round.act('v2_image', { ...image, operation: 'query_origin' }),
    },
  ].filter(({ isOpen }) => isOpen);
  // A single image with nothing to restore or query would otherwise get a menu that opens empty.
  if (items.length === 0) return null;
  return (
    <RowMenu
      name={`图片${slot.display_index}`}
      disabled={isClosed}
      menu={{
        items: items.map(({ label }) => ({ key: label, label })),
        onClick: ({ key }) => void items.find(({ label }) => label === key)?.run(),
      }}
    />
  );
}
