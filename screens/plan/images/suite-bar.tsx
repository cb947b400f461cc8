import { LoadingOutlined } from '@ant-design/icons';
import { createContext, type ReactNode, useContext, useLayoutEffect, useSyncExternalStore } from 'react';
import { ActionButton, type ActionButtonProps, useFocusInPlace } from '../../kit/actions/index.ts';
import { followedState } from '../../kit/followed-state.ts';
import './suite-bar.css';

interface Props {
  /** What the seller chooses for the next step, such as the image channel. */
  choice?: ReactNode;
  /** What it costs and how far it is, in one line. */
  text: string;
  /** While images are made: since when, and what was paid. */
  running?: ReactNode;
  /** What else the seller should know. */
  hint?: string;
  /** Something is missing before the images can be made. */
  isMissing?: boolean;
  /** The share of finished images, while they are made. It guesses nothing. */
  progress?: number;
  /** The buttons. The last one is the next step. */
  children?: ReactNode;
}

/** The place that a bar belongs to, as `useFocusInPlace` has it. A bar in a card shares it with the rest of the card. */
export const BarPlace = createContext('suite-bar');

/** At the lower edge of the window, always in sight: what the images cost, how far they are, and the next step. */
export function SuiteBar({ choice, text, running, hint, isMissing = false, progress, children }: Props) {
  const place = useFocusInPlace(useContext(BarPlace));
  return (
    <section
      // Without a button, the whole bar shows where the focus is.
      ref={children ? undefined : place}
      className="panel lower-bar suite-bar"
      aria-label="制作图片"
      data-missing={isMissing}
    >
      {progress !== undefined && <progress className="progress" value={progress} aria-label="已完成的图片" />}
      {choice}
      {/* Both are read aloud when they change. The time isn't: it would drown everything else. */}
      <div>
        <b>
          {running && <LoadingOutlined aria-hidden />} <span role="status">{text}</span>
          {running}
        </b>
        <small role="status">{hint}</small>
      </div>
      {children && (
        <div ref={place} className="controls-end">
          {children}
        </div>
      )}
    </section>
  );
}

const offered = followedState({ hasStep: false });

/** The page has one main button. As long as the bar offers it, the one at the top stands back. */
export function useHasImageStep(): boolean {
  return useSyncExternalStore(offered.subscribe, () => offered.state().hasStep);
}

/** The step that brings the images nearer to the listing. */
export function ImageStep(button: Omit<ActionButtonProps, 'type' | 'uiRole'>) {
  const { disabled = false } = button;
  useLayoutEffect(() => {
    offered.change({ hasStep: !disabled });
    return () => offered.change({ hasStep: false });
  }, [disabled]);
  return <ActionButton {...button} {...(!disabled && { type: 'primary', uiRole: 'primary' })} />;
}
