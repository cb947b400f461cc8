import { PlusOutlined } from '@ant-design/icons';
import { openPlannedListing, REVIEWED_DRAFT } from '../../builder/planned-listing.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { readStored, SELECTED_PLAN } from '../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../kit/task-handoff.ts';
import { openProductPlanDialog } from '../../plan/new-product-dialog/open-dialog.ts';
import { isPlanPage } from '../menu/menu-entries.tsx';
import { LAST_WORK } from '../use-navigation.ts';

/** Begins a product, or goes on with the last one. Who comes back after a day wouldn't know on which page it is. */
export function BeginButtons({ navigate }: { navigate: Navigate }) {
  const page = readStored(LAST_WORK);
  const to = isPlanPage(page) ? page : 'builder';
  const last = readStored(to === 'builder' ? SELECTED_DRAFT : SELECTED_PLAN);
  const planned = to === 'builder' && last === readStored(REVIEWED_DRAFT) && last;
  const goBack = async () =>
    // The page of the draft says why its plan can't be read.
    (planned && (await openPlannedListing(navigate, planned).catch(() => false))) || navigate(to);
  return (
    <>
      {page !== null && last !== null && (
        <ActionButton icon={null} onClick={() => void goBack()}>
          回到上次的商品
        </ActionButton>
      )}
      <ActionButton
        type="primary"
        uiRole="primary"
        icon={<PlusOutlined />}
        onClick={() => openProductPlanDialog()}
      >
        录入新商品资料
      </ActionButton>
    </>
  );
}
