import { useRef } from 'react';
import { categoryNames, type DraftForm } from '../../../../contract/listings/drafts.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { SERVICE_READ_LIMIT } from '../../../kit/time-limit.ts';
import { useAnswer } from '../../../kit/use-answer.ts';

/** What the marketplace calls the specs of a category. Nothing is read before store and category are known. */
export function usePlatformNames(form: DraftForm, needed: boolean) {
  const store_id = form.store_id ?? '';
  const categories = categoryNames(form);
  const canRead = needed && store_id !== '' && categories.every(Boolean);
  /** The first read takes what is known already. Others ask the marketplace. */
  const asksMarketplace = useRef(false);
  const { content, failure, reading, read } = useAnswer(
    canRead ? JSON.stringify([store_id, categories]) : null,
    () => {
      const refresh_platform = asksMarketplace.current;
      return invokeInBackground(
        'builder.spec_options',
        { store_id, categories, refresh_platform },
        SERVICE_READ_LIMIT,
      );
    },
  );
  return {
    /** Empty until all of them are known. */
    names: content?.complete ? content.names : [],
    answered: content !== undefined,
    failure,
    reading,
    canRead,
    read() {
      asksMarketplace.current = true;
      read();
    },
  };
}
