/*
 * Catches errors thrown while a product's plan is rendered, reports them, and shows a panel in
 * place of the children. From there the seller can read the record again or open another product.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import { EmptyState } from '../kit/page/index.ts';
import { reportUiError } from '../kit/ui-report.ts';
import { openProduct } from './open-product/open-products.ts';

interface Props {
  /** Of the product's job. */
  id: string;
  /** Another product that can be opened in its place. */
  other?: { name: string; open(): void };
  children: ReactNode;
}

/** When one product can't be shown, the seller can go on with the others. */
export class ProductRecordBoundary extends Component<Props, { failed: boolean }> {
  /**
   * Only `retry` clears this flag. A new `id` in the props doesn't, unless React mounts a new
   * boundary, as it does for a changed key.
   */
  override state = { failed: false };

  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    reportUiError('商品方案', error, info.componentStack);
  }

  retry = async (): Promise<void> => {
    // The read comes first, since the children would otherwise render the same data and could fail
    // again. If it rejects, the flag stays and so does the panel.
    await openProduct(this.props.id).read();
    this.setState({ failed: false });
  };

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    const { id, other } = this.props;
    return (
      <section className="panel" aria-label="商品记录错误">
        <EmptyState
          title="该商品记录暂时无法显示"
          text={`资料没有改动，其他商品不受影响。记录编号：${id.slice(0, 12)}`}
          actions={
            <>
              <ActionButton onClick={this.retry}>重新读取</ActionButton>
              {other && <ActionButton onClick={other.open}>打开“{other.name}”</ActionButton>}
            </>
          }
        />
      </section>
    );
  }
}
