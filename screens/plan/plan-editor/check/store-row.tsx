/*
 * Shows a list row with the verdict on whether the store takes a product, and the buttons to have
 * it checked or to confirm it by hand. The verdict is derived from the job on each render, so the
 * row keeps no state.
 */
import { RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { confirmStore, storeVerdict, verifyStore } from '../store-verdict.ts';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  editable: boolean;
}

/** Whether the store takes the product as it is. The listing needs that, the adoption doesn't. */
export function StoreRow({ product, job, editable }: Props) {
  // Confirming by hand needs both a problem and canAsk. The check needs canAsk alone, and names
  // what to choose first without it.
  const { isVerified, problem, canAsk } = storeVerdict(job);
  return (
    <li>
      <span>店铺核实</span>
      <StatusTag kind={isVerified ? 'success' : 'warning'}>{isVerified ? '已核实' : '待核实'}</StatusTag>
      <span>{!isVerified && (problem || '到店铺后台核对类目、规格和资质，上架前必须完成')}</span>
      <div className="controls">
        {problem && canAsk && (
          <RowButton disabled={!editable} onClick={() => void confirmStore(product)}>
            自己确认
          </RowButton>
        )}
        <RowButton
          disabled={!editable || !canAsk}
          disabledReason={canAsk ? undefined : '先选择店铺和三级类目，再更新SKU规格'}
          onClick={() => void verifyStore(product)}
        >
          {isVerified ? '重新核实' : '核实店铺'}
        </RowButton>
      </div>
    </li>
  );
}
