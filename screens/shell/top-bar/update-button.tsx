/*
 * Draws the button for updates in the top bar. The phase comes from useUpdates, and a phase listed
 * in PENDING_PHASES gives the button its attention mark and text.
 */
import { CloudSyncOutlined } from '@ant-design/icons';
import type { UpdatePhase } from '../../../contract/updates.ts';
import { PHASE_TEXTS } from '../updates/phase-texts.ts';
import { useUpdates } from '../updates/update-state.ts';

/** The text of the button when there is an update. */
const PENDING_PHASES: Partial<Record<UpdatePhase, string>> = {
  available: PHASE_TEXTS.available,
  downloading: '更新下载中',
  downloaded: '更新已就绪',
  installing: '正在安装',
};

interface UpdateButtonProps {
  /** The version of the running program. */
  version: string;
  /**
   * Called on each click, whatever the phase. The button itself sends no update command.
   */
  open(): void;
}

export function UpdateButton({ version, open }: UpdateButtonProps) {
  const { update } = useUpdates();
  // Undefined for a phase outside the map. So “downloaded” shows “更新已就绪” with the new version,
  // while “error” shows the neutral label.
  const pending = PENDING_PHASES[update.phase];
  return (
    <button
      type="button"
      data-ui-role="normal"
      className={pending ? 'update-button update-pending' : 'update-button'}
      onClick={open}
    >
      {pending && (
        <b className="update-mark" role="img" aria-label="有版本更新">
          !
        </b>
      )}
      <CloudSyncOutlined aria-hidden="true" />
      <span className="update-lines">
        <span>{pending ?? '版本与更新'}</span>
        {pending ? (
          update.version && <small>V{update.version} 新版</small>
        ) : (
          <small className="visually-hidden">当前 V{version}</small>
        )}
      </span>
    </button>
  );
}
