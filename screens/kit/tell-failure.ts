import { message } from 'antd';
import { userErrorText } from './error-text.ts';

/** Tells the seller in passing why something was not done. */
export function tellFailure(failure: unknown): void {
  void message.error(userErrorText(failure));
}
