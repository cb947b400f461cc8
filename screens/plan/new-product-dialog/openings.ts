import { onWindowEvent, type PlanIntake } from '../../kit/window-events.ts';

type Listener = (intake?: PlanIntake) => void;

let isHeard = false;
/** What the seller wanted before the dialog's code was there. */
let missed: { intake?: PlanIntake } | null = null;

/** For the frame around the pages, which is there from the start. */
export function keepMissedOpening(): () => void {
  return onWindowEvent('product-plan-intake-open', intake => {
    if (!isHeard) missed = { intake };
  });
}

/** For the dialog. It is opened at once when somebody has wanted it already. */
export function onOpening(open: Listener): () => void {
  const stop = onWindowEvent('product-plan-intake-open', open);
  isHeard = true;
  if (missed) open(missed.intake);
  missed = null;
  return () => {
    isHeard = false;
    stop();
  };
}
