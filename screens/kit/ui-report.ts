import { UI_ERROR_LIMITS } from '../../contract/app.ts';
import { invokeBridge } from './bridge.ts';

const WITHOUT_MESSAGE = '界面出现未说明的错误';

/** Writes a failure of the screens to the host's start-up log. It never fails its caller. */
export function reportUiError(region: string, error: unknown, componentStack?: string | null): void {
  const { stack } = (error ?? {}) as { stack?: unknown };
  const record = {
    region: region.slice(0, UI_ERROR_LIMITS.region),
    message: (failureText(error) || WITHOUT_MESSAGE).slice(0, UI_ERROR_LIMITS.message),
    stack: (typeof stack === 'string' ? stack : '').slice(0, UI_ERROR_LIMITS.stack),
    componentStack: (componentStack ?? '').slice(0, UI_ERROR_LIMITS.componentStack),
  };
  invokeBridge('ui.error.log', record).catch(() => {});
}

/** The text of a failure, whatever was thrown. */
export function failureText(failure: unknown): string {
  const { message } = (failure ?? {}) as { message?: unknown };
  return typeof message === 'string' && message !== '' ? message : String(failure ?? '');
}
