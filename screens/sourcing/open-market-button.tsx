/*
 * Draws a button that has the host open the 1688 window, and passes the answer, or the text of the
 * error, to the collection.
 */
import { SearchOutlined } from '@ant-design/icons';
import { type ActionButtonProps, RunButton } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { STEP_LIMIT } from '../kit/time-limit.ts';
import type { Collection } from './use-collection.ts';

interface Props extends Pick<ActionButtonProps, 'type' | 'uiRole' | 'size'> {
  collection: Collection;
}

/** Opens the window in which the seller logs in, and searches for offers. */
export function OpenMarketButton({ collection, ...button }: Props) {
  async function open(): Promise<void> {
    // Cleared before the call, so that a message seen afterwards belongs to this attempt and not
    // to an earlier one.
    collection.setTrouble('');
    try {
      collection.take(await invokeInBackground('sourcing1688.open', {}, STEP_LIMIT));
    } catch (failure) {
      collection.setTrouble(userErrorText(failure));
    }
  }

  return (
    <RunButton {...button} icon={<SearchOutlined />} run={open}>
      打开1688
    </RunButton>
  );
}
