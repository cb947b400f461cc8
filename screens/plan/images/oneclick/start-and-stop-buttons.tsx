/*
 * Chooses the buttons at the end of a one-click set's line from the set's standing and from
 * whether its section is open. With the standing 'none' it offers the settings and the start, or a
 * button for a channel when there is neither a channel nor a simulation. In the other standings,
 * separate conditions add the buttons for showing, folding, stopping and settings. Clicks act on
 * the shared OpenSet, while whether the settings are open belongs to the parent and changes
 * through openSettings.
 */
import { DownOutlined, PictureOutlined, UpOutlined } from '@ant-design/icons';
import { ActionButton } from '../../../kit/actions/index.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { closedReason } from '../../sections/closed-reason.ts';
import { ChannelButton } from './channel-button.tsx';
import { obstacleToSet } from './missing-inputs.ts';
import type { OpenSet } from './open-set.ts';
import type { SetProps } from './open-sets.ts';
import { LAST_CALLS } from './progress-line.tsx';
import { hasSettings, isAtWork, isEditing, isOneclickOpen, type Standing, standingOf } from './set-phases.ts';

interface Props extends SetProps {
  areSettingsOpen: boolean;
  openSettings(areOpen: boolean): void;
}

/** What can be done now, at the end of the line. */
export function LineSteps(props: Props) {
  const { own, state, set, editor } = props;
  const standing = standingOf(state);
  const isOpen = isOneclickOpen(state);
  const isSimulated = useSimulation();
  if (standing === 'none')
    return set.channel || isSimulated ? (
      <>
        <SettingsButton {...props} />
        <BeginButton {...props} />
      </>
    ) : (
      // Without a channel, nobody could pay for the images.
      <ChannelButton own={own} uiRole="functional">
        添加渠道
      </ChannelButton>
    );
  const isRunning = isAtWork(state);
  const isClosed = closedReason(editor.state) !== '';
  return (
    <>
      {!isOpen && <ShowButton own={own} standing={standing} isWaiting={!isRunning && !isClosed} />}
      {isOpen && standing === 'accepted' && (
        <ActionButton size="small" icon={null} onClick={() => own.open('planned')}>
          收起
        </ActionButton>
      )}
      {isRunning && standing !== 'recognizing' && <StopButtons {...props} />}
      {isOpen && !isClosed && hasSettings(state) && <SettingsButton {...props} />}
    </>
  );
}

function SettingsButton({ own, state, areSettingsOpen, openSettings }: Props) {
  // The parent's flag can be true while the section is folded. Nothing is shown then, so the click
  // opens the section and passes true again.
  const areShown = isOneclickOpen(state) && areSettingsOpen;
  // They are all that there is to see before the first click.
  const isEmptyWithout = areShown && standingOf(state) === 'none';
  return (
    <ActionButton
      type="text"
      icon={areShown ? <UpOutlined /> : <DownOutlined />}
      iconPlacement="end"
      aria-expanded={areShown}
      onClick={() => {
        // With the standing 'none', hiding the settings also leaves the section: 'planned' and
        // false. In other standings the section stays on 'oneclick' and only the settings fold.
        own.open(isEmptyWithout ? 'planned' : 'oneclick');
        openSettings(!areShown);
      }}
    >
      设置
    </ActionButton>
  );
}

/** Opens the section while it is only its line. */
function ShowButton({ own, standing, isWaiting }: { own: OpenSet; standing: Standing; isWaiting: boolean }) {
  const hasImages = standing === 'images' || standing === 'accepted';
  // Without images, the button is only for a step that waits for the seller. With images it stays
  // during a run, too, but in the normal role.
  if (!hasImages && !isWaiting) return null;
  return (
    <ActionButton
      size="small"
      icon={null}
      uiRole={isWaiting && standing !== 'accepted' ? 'functional' : 'normal'}
      onClick={() => own.open('oneclick')}
    >
      {hasImages ? '查看图片' : '去确认'}
    </ActionButton>
  );
}

function StopButtons({ own, state, set }: SetProps) {
  const { stopping } = state;
  if (isEditing(set)) return null;
  // Falsy while the set works and isn't paused, so the buttons are enabled until one is clicked.
  // Then `stopping` disables both, and only the clicked one shows that it is loading.
  const reason = set.working ? set.paused && LAST_CALLS : '正在开始，请稍候';
  return (['pause', 'cancel'] as const).map(how => (
    <ActionButton
      key={how}
      size="small"
      icon={null}
      loading={stopping === how}
      disabled={Boolean(reason) || stopping !== undefined}
      disabledReason={reason || '正在处理，请稍候'}
      onClick={() => void own.stop(how)}
    >
      {how === 'pause' ? '暂停' : '取消'}
    </ActionButton>
  ));
}

function BeginButton({ own, state, set, editor, openSettings }: Props) {
  const { wishes, budget, doing } = state;
  // The first reason found is the one shown. The final '' turns null, false or undefined into a
  // string, which the comparison for `disabled` relies on.
  const obstacle =
    closedReason(editor.state) ||
    obstacleToSet(set) ||
    (editor.state.work && '正在处理，请稍候') ||
    (wishes.sample && budget === null && '请填写费用上限') ||
    '';
  return (
    <ActionButton
      uiRole="functional"
      icon={<PictureOutlined />}
      loading={doing !== undefined}
      disabled={obstacle !== ''}
      disabledReason={obstacle}
      onClick={() => {
        // The settings fold at the click, whatever becomes of the start, because start() isn't
        // awaited.
        openSettings(false);
        void own.start();
      }}
    >
      生成一键主图
    </ActionButton>
  );
}
