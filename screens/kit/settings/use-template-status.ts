import { useCallback, useEffect, useRef, useState } from 'react';
import type { TemplateStatus } from '../../../contract/settings.ts';
import { actionOutcome } from '../actions/outcome.ts';
import { invokeCommand } from '../command.ts';
import { onWindowEvent } from '../window-events.ts';

export interface TemplateFailure {
  text: string;
  /** The failure's own words, without secrets. */
  detail: string;
  /** Nobody knows whether the work was done. */
  inDoubt: boolean;
}

const UPGRADE_IN_DOUBT =
  '没有收到升级结果，飞书数据表可能已经改动。请先核对重新读取的状态，再决定是否继续升级。';

/** How far the Feishu tables match the template. It is read anew whenever the connection changes. */
export function useTemplateStatus() {
  const [status, setStatus] = useState<TemplateStatus | null>(null);
  const [failure, setFailure] = useState<TemplateFailure | null>(null);
  const [open, setOpen] = useState(0);
  /** The number of the newest question. The answer to an earlier one no longer counts. */
  const newest = useRef(0);

  const read = useCallback(async () => {
    const question = ++newest.current;
    setOpen(count => count + 1);
    setFailure(null);
    setStatus(null);
    try {
      const answer = await invokeCommand('template.check');
      if (question === newest.current) setStatus(answer);
    } catch (error) {
      if (question === newest.current) setFailure(describe(error));
    }
    setOpen(count => count - 1);
  }, []);

  /** Carries out the changes that the user saw under this fingerprint. It is sent once, whatever comes of it. */
  const upgrade = useCallback(
    async (fingerprint: string) => {
      const question = ++newest.current;
      setOpen(count => count + 1);
      setFailure(null);
      try {
        const answer = await invokeCommand('template.upgrade', { fingerprint });
        if (question === newest.current) setStatus(answer);
        else await read();
      } catch (error) {
        const failed = describe(error);
        setFailure(failed.inDoubt ? { ...failed, text: UPGRADE_IN_DOUBT } : failed);
        // What was shown may have been changed already; without a new status there is no next upgrade.
        if (failed.inDoubt) setStatus(null);
        const second = ++newest.current;
        const answer = await invokeCommand('template.check').catch(() => null);
        if (answer && second === newest.current) setStatus(answer);
      }
      setOpen(count => count - 1);
    },
    [read],
  );

  useEffect(() => {
    void read();
    return onWindowEvent('feishu-settings-changed', () => void read());
  }, [read]);

  return { status, failure, setFailure, busy: open > 0, read, upgrade };
}

function describe(error: unknown): TemplateFailure {
  const { status, text, rawError } = actionOutcome({ cancelled: false, failure: { error } });
  return { text, detail: rawError, inDoubt: status === 'uncertain' };
}
