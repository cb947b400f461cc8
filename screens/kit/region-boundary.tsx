import { Component, createContext, type ErrorInfo, type ReactNode } from 'react';
import { reportUiError } from './ui-report.ts';

interface Props {
  /** Names the region in the start-up log. */
  region: string;
  /** When it changes, a failed region is tried again. */
  resetKey?: unknown;
  children?: ReactNode;
}

interface State {
  error: unknown;
  attempt: number;
}

/** How often the region has been tried again. */
export const AttemptContext = createContext(0);

/** When a part of the window fails, the rest of the window goes on. */
export class RegionErrorBoundary extends Component<Props, State> {
  override state: State = { error: null, attempt: 0 };

  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { error: error ?? new Error() };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    reportUiError(this.props.region, error, info.componentStack);
  }

  override componentDidUpdate(previous: Props, before: State): void {
    const heldBefore = before.error !== null && this.state.error !== null;
    if (heldBefore && previous.resetKey !== this.props.resetKey) this.retry();
  }

  retry = (): void => this.setState(({ attempt }) => ({ error: null, attempt: attempt + 1 }));

  override render(): ReactNode {
    const { error, attempt } = this.state;
    if (error === null) {
      return (
        <AttemptContext key={attempt} value={attempt}>
          {this.props.children}
        </AttemptContext>
      );
    }
    return (
      <div className="region-error" role="alert">
        <span>这部分内容暂时无法显示，其他功能不受影响。</span>
        <button type="button" onClick={this.retry}>
          重新加载
        </button>
      </div>
    );
  }
}
