/*
 * Shows how far the main images of a link have come, steers their making and lists a card for each
 * image shown. The images come from the round's state, while changes that wait for adoption are
 * looked up separately and matched to a card by slot id. The buttons follow from two things: the
 * state of the scheduler and the counts of missing, failed and coming images. Picking another
 * first image only sends a request, and the list shows it once the round's state has changed.
 */
import { Select } from 'antd';
import type { ImageFlow } from '../../../contract/rounds/actions.ts';
import type { ImageEntry } from '../../../contract/rounds/state.ts';
import { RunButton } from '../../kit/actions/index.ts';
import { useIsClosed } from '../closed-reason.ts';
import { NO_KEY, useImagePayer } from '../image-payer.ts';
import { missingImages, shownSlots } from '../main-images.ts';
import { useOpenRound, useRound, useRoundState } from '../use-round.ts';
import { ImageCard } from './image-card.tsx';

/** The main images of a link: their making, their order, and all that can be done with each. */
export function ImageTools({ linkId }: { linkId: string }) {
  const isClosed = useIsClosed();
  const round = useOpenRound();
  const entry = useRound(({ images }) => images.links[linkId] as ImageEntry);
  // Undefined as long as nothing in this link waits for adoption, hence the optional lookup for
  // each card.
  const changes = useRound(({ manual_changes }) => manual_changes[linkId]?.images);
  // Compares only the name of the running action, not its link or image.
  const isWorking = useRoundState(({ running }) => running === 'v2_image');
  // Sorted and cut to the limit here once, so that the count, the list for the first image and the
  // places of the cards agree.
  const slots = shownSlots(entry);
  // A slot counts as ready once it has a version in use. With 7 of 10 the line says 7/10, with all
  // 10 it says 已完成.
  const ready = slots.filter(slot => slot.current_version_id).length;
  const count = ready === slots.length ? '已完成' : `${ready}/${slots.length}`;
  return (
    <div className="link-image-tools">
      <div className="controls">
        <span>主图：{entry.scheduler.state === 'paused' ? '已暂停' : count}</span>
        <FlowButtons linkId={linkId} entry={entry} />
        {slots.length > 1 && (
          <div className="controls-end">
            {/* Menus and selects don't show by themselves that they have been used. */}
            {isWorking && (
              <span className="hint appears-late" role="status">
                正在处理…
              </span>
            )}
            设置首图
            <Select
              size="small"
              aria-label="设置首图"
              value={slots[0]?.slot_id}
              options={slots.map(({ slot_id, display_index }) => ({
                value: slot_id,
                label: `图片${display_index}`,
              }))}
              disabled={isClosed}
              onChange={slot_id =>
                void round.act('v2_image', { link_id: linkId, operation: 'set_first', slot_id })
              }
            />
          </div>
        )}
      </div>
      <div className="link-image-cards">
        {slots.map((slot, place) => (
          <ImageCard
            key={slot.slot_id}
            linkId={linkId}
            slots={slots}
            place={place}
            change={changes?.find(({ slot_id }) => slot_id === slot.slot_id)}
          />
        ))}
      </div>
    </div>
  );
}

/** Begins, pauses and stops the images that are missing. What it costs stands beside it. */
function FlowButtons({ linkId, entry }: { linkId: string; entry: ImageEntry }) {
  const isClosed = useIsClosed();
  const round = useOpenRound();
  const { payer, lacksKey } = useImagePayer();
  // An idle link with one failed, one stopped and one waiting image has 3 missing and 0 coming, so
  // only the button to generate shows. While it runs, the waiting one counts as coming: 2 are
  // missing, and pause and stop appear as well.
  const { missing, failed, coming } = missingImages(entry);
  const flow = entry.scheduler.state;
  // Returns the handler instead of sending at once, so that it can be passed straight to a button.
  const steer = (operation: ImageFlow['operation']) => () =>
    round.act('v2_image', { link_id: linkId, operation });
  // Used only when all missing images have failed. If 3 are missing and 1 has failed, the button
  // generates instead, so that stopped and waiting ones are included.
  const retry = () => round.act('v2_generate', { link_id: linkId, component: 'images', retry: true });
  const common = { size: 'small', disabled: isClosed } as const;
  return (
    <>
      {/* What is under way may be paid already, and comes in any case. */}
      {flow === 'running' && coming > 0 && (
        <RunButton {...common} run={steer('pause')}>
          暂停
        </RunButton>
      )}
      {flow === 'paused' && (
        <RunButton {...common} run={steer('resume')}>
          继续
        </RunButton>
      )}
      {coming > 0 && (
        <RunButton {...common} run={steer('stop')}>
          停止
        </RunButton>
      )}
      {missing > 0 && flow !== 'paused' && (
        <RunButton
          {...common}
          disabled={isClosed || lacksKey}
          disabledReason={lacksKey ? NO_KEY : undefined}
          run={missing === failed ? retry : steer('generate')}
        >
          {missing === failed ? '重试失败图片' : '生成主图'}
        </RunButton>
      )}
      {lacksKey ? (
        <span className="hint" data-warning>
          {NO_KEY}，不能生成。可以用“换图”放自己的图片。
        </span>
      ) : (
        <span className="hint">
          {missing > 0 && flow !== 'paused' ? `生成 ${missing} 张图片` : '每次重画生成 1 张图片'} · {payer}
        </span>
      )}
    </>
  );
}
