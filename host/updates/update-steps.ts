/*
 * Keeps one update state and changes it from two sides: commands set the phase they begin, and the
 * client's reports fill in version, notes and progress while a command runs. Each change goes
 * through one function, which also emits the new state. A command checks the phase first, so the
 * order is check, download, install. Check and download may be repeated without the proxy.
 */
import { isRecord } from '../../contract/payload.ts';
import type { UpdatePhase, UpdateState } from '../../contract/updates.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import type { UpdateClient } from '../../platform/update-client/index.ts';
import { withoutProxyIfNeeded } from './proxy.ts';

export interface Updates {
  invoke(type: string): Promise<UpdateState>;
}

/** In these phases, a new check would lose the progress. */
const AFTER_CHECK: readonly UpdatePhase[] = ['downloading', 'downloaded', 'installing'];

/** The state of the update. The commands run one at a time, and the client reports its progress. */
export function createUpdates(
  client: UpdateClient,
  beforeInstall: () => Promise<void>,
  emit: (state: UpdateState) => void = () => {},
  enabled = true,
): Updates {
  let state: UpdateState = { phase: 'idle', version: '', notes: '', percent: 0, error: '' };
  let busy = false;
  const commands = new Map([
    ['updates.check', check],
    ['updates.download', download],
    ['updates.install', install],
  ]);

  client.reports
    .on('checking', () => change({ phase: 'checking', error: '' }))
    .on('available', ({ version, notes }) => {
      change({ phase: 'available', version, notes: releaseNotes(notes), percent: 0 });
    })
    .on('current', () => change({ phase: 'current', error: '' }))
    .on('progress', percent => change({ phase: 'downloading', percent: Math.round(percent) }))
    .on('downloaded', ({ version }) => {
      change({ phase: 'downloaded', version, percent: 100, error: '' });
    });

  return {
    async invoke(type) {
      // Answered before the other conditions, so the state can be read during a command and also
      // when updates are disabled.
      if (type === 'updates.status') return { ...state };
      if (!enabled) throw refuse('开发版本不能在线更新');
      // Stands before the try block: a refused second command must neither clear the flag of the
      // running one nor put its state into error.
      if (busy) throw refuse('正在处理更新，请稍候');
      busy = true;
      try {
        const command = commands.get(type);
        if (!command) throw refuse(`不支持的命令：${type}`);
        await command();
        return { ...state };
      } catch (error) {
        // A failed preparation leaves the phase at 'downloaded', so the user can install again
        // without a new download. After other failures the phase is 'error', and a new check must
        // come first.
        if (state.phase !== 'downloaded') change({ phase: 'error', error: messageOf(error) });
        throw error;
      } finally {
        busy = false;
      }
    },
  };

  async function check(): Promise<void> {
    if (AFTER_CHECK.includes(state.phase)) return;
    change({ phase: 'checking', error: '' });
    await withoutProxyIfNeeded(client, client.check, () => change({ phase: 'checking', error: '' }));
  }

  async function download(): Promise<void> {
    if (state.phase !== 'available') throw refuse('没有可下载的更新，请先检查更新');
    change({ phase: 'downloading', percent: 0, error: '' });
    await withoutProxyIfNeeded(client, client.download, () => change({ phase: 'downloading', error: '' }));
  }

  async function install(): Promise<void> {
    if (state.phase !== 'downloaded') throw refuse('请先完成更新下载');
    // Must come before the phase changes. If it throws, the phase is still 'downloaded' and the
    // download is kept.
    await beforeInstall();
    change({ phase: 'installing', error: '' });
    await client.quitAndInstall();
  }

  function change(part: Partial<UpdateState>): void {
    state = { ...state, ...part };
    // Emits a copy, so a receiver that changes its object doesn't change the state here.
    emit({ ...state });
  }
}

/**
 * Accepts a text or a list of records: notes '更快' and '更稳' become two lines. Entries that aren't
 * records are dropped, a record without a note gives an empty line, and other input gives an empty
 * text.
 */
function releaseNotes(notes: unknown): string {
  if (typeof notes === 'string') return notes;
  const entries = Array.isArray(notes) ? notes.filter(isRecord) : [];
  return entries.map(({ note }) => note ?? '').join('\n');
}
