import { useEffect, useRef } from 'react';
import { checkPlan } from './automatic-steps.ts';
import type { Editor } from './editor.ts';

/** Checks a plan that goes to its store by itself after each change. Nothing is checked twice. */
export function useAutomaticCheck({ product, job, facts, state, editable }: Editor): void {
  const { revision, preparation } = job;
  const checked = useRef('');
  const version = [revision, preparation.revision, facts.record.revision].join(' ');
  const isOpen = editable && !state.saving && !facts.preview && !facts.isPolicyChanged;
  useEffect(() => {
    if (!isOpen || checked.current === version) return;
    checked.current = version;
    void checkPlan(product);
  }, [product, version, isOpen]);
}
