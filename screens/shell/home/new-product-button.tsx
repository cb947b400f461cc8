/*
 * Draws the primary button that opens the dialog for a new product; it needs no props and keeps no
 * state.
 */
import { PlusOutlined } from '@ant-design/icons';
import { ActionButton } from '../../kit/actions/index.ts';
import { openProductPlanDialog } from '../../plan/intake/open-dialog.ts';

/** The button with which every product begins. */
export function NewProductButton() {
  return (
    <ActionButton
      type="primary"
      uiRole="primary"
      icon={<PlusOutlined />}
      onClick={() => openProductPlanDialog()}
    >
      录入新商品资料
    </ActionButton>
  );
}
