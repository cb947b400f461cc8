/*
 * Shows the setup alert when setup is required, otherwise a notice with a retry when reading the
 * stores failed, and nothing when neither applies. Setup comes first, even if there is a failure
 * too.
 */
import type { Navigate } from './navigate.ts';
import { FailedNotice } from './page/index.ts';
import { SetupRequiredAlert } from './setup-required-alert.tsx';
import type { useStores } from './use-stores.ts';

interface Props extends Omit<ReturnType<typeof useStores>, 'stores'> {
  navigate: Navigate;
}

/** Stands beside the fields for which the stores are missing. */
export function UnreadStoresNotice({ setupRequired, failure, read, reading, navigate }: Props) {
  if (setupRequired) return <SetupRequiredAlert navigate={navigate} />;
  if (!failure) return null;
  return <FailedNotice inForm title="没能读到店铺" reason={failure} retry={read} reading={reading} />;
}
