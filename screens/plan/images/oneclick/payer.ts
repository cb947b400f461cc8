import { invokeInBackground } from '../../../kit/command.ts';
import { useAnswer } from '../../../kit/use-answer.ts';

/** Whether images are only simulated, so that nobody pays for them. */
export function useSimulation(): boolean {
  const app = useAnswer('app.info', () => invokeInBackground('app.info'));
  return app.content?.image_simulation ?? false;
}
