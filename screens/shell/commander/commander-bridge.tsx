import { Suspense, useEffect, useRef, useState } from 'react';
import { type CommanderUiRequest, STEP_PAGES, STEP_PALETTES } from '../../../contract/commander.ts';
import type { PageKey } from '../../../contract/pages.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { connectionForm } from '../../kit/connection-form.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { RegionErrorBoundary } from '../../kit/region-boundary.tsx';
import { SERVICE_READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { type Appearance, useAppearance } from '../appearance/theme-provider.tsx';
import { onDemand } from '../on-demand.ts';

const CommanderNotice = onDemand(async () => (await import('./commander-notice.tsx')).CommanderNotice);

/** A question, or a form that the seller fills in. It would be lost with its page. */
const OPEN_DIALOG = '.ant-modal-wrap:not([style*="display: none"])';

type Arguments = CommanderUiRequest['args'];

interface Screens {
  navigate: Navigate;
  setPalette: Appearance['setName'] | undefined;
}

/** What the commander may do without the seller. For any other action, the seller types in a connection or key. */
const ACTIONS: Readonly<Record<string, (args: Arguments, screens: Screens) => unknown>> = {
  'appearance.set': changePalette,
  'page.open': openPage,
};

/** Does on screen what the task commander asks for, and tells the seller when it waits for them. */
export function CommanderUiBridge({ navigate }: { navigate: Navigate }) {
  const { awaited, checking, finish, cancel } = useRequests(navigate);
  return (
    <RegionErrorBoundary region="任务指令器" resetKey={awaited}>
      {awaited && (
        <Suspense>
          <CommanderNotice
            key={awaited.token}
            taskId={awaited.task_id}
            checking={checking}
            finish={() => void finish(awaited)}
            cancel={() => cancel(awaited, '你取消了安全输入')}
            drop={() => cancel(awaited, '任务已经停止，不再等待安全输入')}
          />
        </Suspense>
      )}
    </RegionErrorBoundary>
  );
}

function useRequests(navigate: Navigate) {
  const setPalette = useAppearance()?.setName;
  /** The same request may be delivered twice. */
  const taken = useRef(new Set<string>());
  /** The request that waits for the seller, known at once. `awaited` follows with the next rendering. */
  const newest = useRef<CommanderUiRequest | null>(null);
  const [awaited, setAwaited] = useState<CommanderUiRequest | null>(null);
  const [checked, setChecked] = useState<CommanderUiRequest | null>(null);

  useEffect(() => {
    function awaitInput(request: CommanderUiRequest) {
      if (newest.current) refuse(newest.current, '已有新的安全输入请求，这一次不再等待');
      newest.current = request;
      setAwaited(request);
      void leaveFor('settings', navigate).then(showConnection);
    }
    async function carryOut(request: CommanderUiRequest) {
      const act = ACTIONS[request.action];
      if (!act) return awaitInput(request);
      try {
        await resolve(request, await act(request.args, { navigate, setPalette }));
      } catch (failure) {
        refuse(request, failureText(failure));
      }
    }
    return window.listingApp.onEvent(event => {
      if (event.type !== 'commander.ui_request') return;
      const request = event as unknown as CommanderUiRequest;
      if (taken.current.has(request.token)) return;
      taken.current.add(request.token);
      void carryOut(request);
    });
  }, [navigate, setPalette]);

  function drop(request: CommanderUiRequest) {
    if (newest.current !== request) return;
    newest.current = null;
    setAwaited(null);
  }

  async function finish(request: CommanderUiRequest) {
    setChecked(request);
    try {
      await invokeInBackground('template.check', {}, SERVICE_READ_LIMIT);
      if (newest.current !== request) return;
      await resolve(request, { verified: true, kind: request.action });
      drop(request);
    } catch (failure) {
      const { tellFailure } = await import('../../kit/tell-failure.ts');
      if (newest.current === request) tellFailure(failure);
    }
    setChecked(current => (current === request ? null : current));
  }

  function cancel(request: CommanderUiRequest, reason: string) {
    refuse(request, reason);
    drop(request);
  }

  return { awaited, checking: awaited !== null && checked === awaited, finish, cancel };
}

/** Opens the connection's form and scrolls to it. The settings page may still be loading. */
async function showConnection() {
  connectionForm.change({ open: true });
  for (let look = 0; look < 40; look += 1) {
    const card = document.querySelector('.connection-card');
    if (card) return card.scrollIntoView({ block: 'center' });
    await new Promise(resolve => setTimeout(resolve, 50));
  }
}

function changePalette({ theme }: Arguments, { setPalette }: Screens) {
  const palette = STEP_PALETTES.find(key => key === theme);
  if (!palette) throw new Error('没有这种界面配色');
  setPalette?.(palette);
  return { theme: palette, applied: true };
}

async function leaveFor(page: PageKey, navigate: Navigate): Promise<boolean> {
  return document.querySelector(OPEN_DIALOG) === null && navigate(page);
}

async function openPage({ page }: Arguments, { navigate }: Screens) {
  const known = STEP_PAGES.find(key => key === page);
  if (!known) throw new Error('不能打开这个页面');
  if (!(await leaveFor(known, navigate))) throw new Error('当前页面还不能离开，没有打开所需的页面');
  return { page: known, opened: true };
}

function resolve({ token }: CommanderUiRequest, result: unknown) {
  return invokeInBackground('commander.ui_result', { token, result });
}

/** A refusal that can't be delivered is dropped: nobody waits for it any more. */
function refuse({ token }: CommanderUiRequest, error: string): void {
  invokeInBackground('commander.ui_result', { token, error }).catch(() => {});
}
