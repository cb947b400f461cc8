import { RAISE_LIMIT } from '../../../../contract/images/oneclick-set.ts';
import { ActionButton, ActionModal } from '../../../kit/actions/index.ts';

/** Says how all sets together may cost more. That is for whoever looks after the program. */
export function RaiseLimit() {
  return (
    <ActionButton type="text" size="small" icon={null} onClick={explain}>
      怎样调高
    </ActionButton>
  );
}

function explain(): void {
  const content = (
    <>
      <p>{RAISE_LIMIT}。</p>
      <p>文件在软件文件夹的 resources\app\images\oneclick 里。更新软件后，要重新调高。</p>
    </>
  );
  ActionModal.info({ title: '怎样调高费用上限', content, okText: '知道了' });
}
