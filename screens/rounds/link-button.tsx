import type { ComponentProps } from 'react';
import { RunButton } from '../kit/actions/index.ts';
import { useIsClosed } from './closed-reason.ts';

/** A small button beside what it changes in a link. */
export function LinkButton({ disabled, ...button }: ComponentProps<typeof RunButton>) {
  const isClosed = useIsClosed();
  return <RunButton type="text" size="small" icon={null} {...button} disabled={disabled || isClosed} />;
}
