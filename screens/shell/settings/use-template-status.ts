import { useCallback, useEffect, useState } from 'react';
import type { TemplateStatus } from '../../../contract/settings.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { redactSecrets, userErrorText } from '../../kit/error-text.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { NO_LIMIT, SERVICE_READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { onWindowEvent } from '../../kit/window-events.ts';

export interface TemplateFailure {
  text: string;
  /** The original message without secrets. */
  detail: string;
}

const UPGRADE_IN_DOUBT =
  '没有收到升级结果，飞书数据表可能已经改动。请先核对重新读取的状态，再决定是否继续升级。';

/** Whether the Feishu tables match the template. This is read again when the connection changes. */
export function useTemplateStatus() {
  const [status, setStatus] = useState<TemplateStatus | null>(null);
  const [failure, setFailure] = useState<TemplateFailure | null>(null);
  /** The newest request has no answer yet. Only the newest one counts, because some are never answered. */
  const [busy, setBusy] = useState(false);
  const [questions] = useState(onlyNewest);

  /**
   * Reads the state again. What was known stays until the answer is there. The failure of an upgrade stays visible longer,
   * unless nothing is left to upgrade.
   */
  const read = useCallback(async (failedUpgrade: TemplateFailure | null = null) => {
    const isNewest = questions.begin();
    setBusy(true);
    if (failedUpgrade) setFailure(failedUpgrade);
    try {
      const answer = await invokeInBackground('template.check', {}, SERVICE_READ_LIMIT);
      if (!isNewest()) return;
      setStatus(answer);
      setFailure(answer?.current ? null : failedUpgrade);
    } catch (error) {
      if (!isNewest()) return;
      setStatus(null);
      setFailure(failedUpgrade ?? describe(error));
    }
    setBusy(false);
  }, []);

  /**
   * Makes the changes that the seller has seen. They belong to the fingerprint. An upgrade that has failed isn't sent
   * again.
   */
  const upgrade = useCallback(
    async (fingerprint: string) => {
      const isNewest = questions.begin();
      setBusy(true);
      setFailure(null);
      try {
        const answer = await invokeInBackground('template.upgrade', { fingerprint }, NO_LIMIT);
        if (isNewest()) {
          setStatus(answer);
          setBusy(false);
        } else void read();
      } catch (error) {
        const failed = describe(error);
        void read(leavesDoubt(failed.detail) ? { ...failed, text: UPGRADE_IN_DOUBT } : failed);
      }
    },
    [read],
  );

  useEffect(() => {
    void read();
    return onWindowEvent('feishu-settings-changed', () => {
      // Nothing is known about the new connection.
      setStatus(null);
      setFailure(null);
      void read();
    });
  }, [read]);

  return { status, failure, setFailure, busy, read, upgrade };
}

function describe(error: unknown): TemplateFailure {
  const message = failureText(error);
  return { text: userErrorText(message), detail: redactSecrets(message) };
}
